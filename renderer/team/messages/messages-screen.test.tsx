/*
 * Renders the app in a browser over a fake bridge, and checks both what the user sees in the
 * messages screen and which calls went out. Before each test, `beforeEach` makes a new example
 * team; `open` hands its answers to the bridge, renders, and waits until the message field can be
 * used. After that, a test changes single answers with `answer`, lets colleagues write with
 * `team.say`, and has the window fetch it with `look(true)`. The variable `focused` stands in for
 * the real focus of the window throughout.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Artifact, Project } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { atRest } from '../../for-tests/at-rest'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { card } from '../../for-tests/people'
import { ok, openProjectScreen, placesShown, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AIKO, JONAS, LENA, TIDEWATCH } from '../common/for-tests'
import { ABOUT_TIDEWATCH, ATTACHMENTS, exampleTeam, WITH_JONAS, WITH_MAXIMILIANE } from './for-tests'

/**
 * Replaced before each test. The helpers read it when they are called, so they get the current
 * one.
 */
let team: ReturnType<typeof exampleTeam>
/**
 * What `document.hasFocus()` answers, through the spy in `beforeEach`.
 */
let focused = true

const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Locators look for their element only when they are used, so these can be made before anything is
 * rendered.
 */
const log = page.getByRole('log', { name: 'Messages' })
const field = page.getByRole('textbox', { name: 'Message' })
const conversations = page.getByRole('complementary', { name: 'Conversations' })
/**
 * Searches only in the list at the side. A row's name goes on with the time and the preview, so
 * callers give the start of it, as in `/^Jonas Weber/`.
 */
const with_ = (name: string | RegExp) => conversations.getByRole('button', { name })
const pathOf = ({ id }: { id: string }) => `/team/messages/${id}`
/** The screens are loaded when they are first opened. */
const expectPath = (path: string) =>
  expect.poll(() => router.state.location.pathname + router.state.location.search).toBe(path)
/**
 * Counts at this moment and doesn't wait, so a count that is still to be reached needs
 * `expect.poll`. Exact, so a longer text that contains the words isn't counted.
 */
const timesSaid = (text: string) => log.getByText(text, { exact: true }).elements().length

/** The user goes to another window, or comes back and asks for what is new at once. */
function look(here: boolean) {
  // Set before the event is sent, because a listener may ask `document.hasFocus()` at once.
  focused = here
  window.dispatchEvent(new Event(here ? 'focus' : 'blur'))
}
/**
 * Waits for the banner to come or go, so the app has taken in the change before the test goes on.
 */
async function connection(online: boolean) {
  push('connectivity:changed', { online, since: 0, nextCheckAt: null, checking: false })
  const banner = expect.element(page.getByText('No internet connection.'))
  await (online ? banner.not : banner).toBeInTheDocument()
}

async function open(path: string, more: Parameters<typeof openProjectScreen>[1] = {}) {
  // `more` is spread last, so a test's own answers replace those of the example team from the very
  // first call.
  await openProjectScreen(path, { ...team.answers, ...more })
  const screen = await render(<App />)
  await expect.element(field).toBeEnabled()
  return screen
}
async function write(text: string) {
  await field.fill(text)
  await userEvent.keyboard('{Enter}')
}

beforeEach(() => {
  team = exampleTeam()
  focused = true
  vi.spyOn(document, 'hasFocus').mockImplementation(() => focused)
})
// Takes back the focus spy and the fake timers, also for tests that fail halfway.
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

describe('nothing is lost, and nothing comes twice', () => {
  test('what a colleague writes is there with the next question', async () => {
    // Only intervals are faked, so the regular question can be brought forward while timeouts go
    // on in real time.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    await open(pathOf(WITH_JONAS))
    team.say(JONAS, WITH_JONAS.id, 'It prints again.')
    team.typing.push({ displayName: JONAS.displayName })
    // Has to come after `say` and the push to `typing`, as the question that it sets off must find
    // both.
    vi.advanceTimersByTime(4000)
    await expect.element(log.getByText('It prints again.')).toBeVisible()
    await expect.element(page.getByRole('img', { name: 'Jonas Weber typing' })).toBeVisible()
    // The conversation begins with three messages, so the new one is number 4, and the read mark
    // has to reach it.
    await expect.poll(() => callsOf('team:read').at(-1)?.[1]).toBe(`msg_${WITH_JONAS.id}_4`)
  })

  test('both write at the same moment', async () => {
    await open(pathOf(WITH_JONAS))
    // The service keeps his message as number 4 before mine becomes number 5, but the window
    // hasn't asked for it yet when mine is sent.
    team.say(JONAS, WITH_JONAS.id, 'From him')
    await write('From me')
    await expect.poll(() => timesSaid('From me')).toBe(1)
    await expect.element(log.getByText('Sending…')).not.toBeInTheDocument()
    look(true)
    await expect.element(log.getByText('From him')).toBeVisible()
    // Counted again after the fetch, which brings my message a second time, now from the service.
    expect(timesSaid('From me')).toBe(1)
    const order = log.element().textContent
    // The order is the service's, not the one in which this window learned of the two.
    expect(order.indexOf('From him')).toBeLessThan(order.indexOf('From me'))
    await expect.element(with_(/^Jonas Weber/)).toHaveTextContent('From me')
  })

  test('however much came while the computer slept', async () => {
    await open(pathOf(WITH_JONAS))
    // Far more than the 50 that the example service gives without a limit.
    for (let count = 1; count <= 130; count++) team.say(JONAS, WITH_JONAS.id, `No. ${count}`)
    look(true)
    await expect.poll(() => log.getByText(/^No\. \d+$/).elements().length).toBe(130)
  })

  test('a message that wasn’t sent outlives all that happens, and is sent once', async () => {
    const { unmount } = await open(pathOf(WITH_JONAS))
    // Stays in force after the connection returns, so the next attempt fails as well.
    answer({ 'team:send': () => refused('You’re offline.', 'network_error') })
    await connection(false)
    await write('Wake the officer')
    await expect.element(log.getByRole('status')).toHaveTextContent('Goes out when the connection is back.')
    await connection(true)
    await with_(/^Tidewatch/).click()
    // An unsent message belongs to its conversation and mustn't show up in another.
    await expect.element(log.getByText('Wake the officer')).not.toBeInTheDocument()
    await with_(/^Jonas Weber/).click()
    // Now an alert and no longer a status: online again, the message counts as failed and waits
    // for the user.
    await expect.element(log.getByRole('alert')).toBeVisible()

    await unmount()
    const storage = { ...localStorage }
    localStorage.clear()
    for (const [name, text] of Object.entries(storage)) localStorage.setItem(name, text)
    // The service has it after all, only its answer was lost.
    answer({
      'team:send': (...args) => {
        team.answers['team:send'](...args)
        throw new Error('gone')
      },
    })
    await render(<App />)
    await button('Retry').click()
    await expect.element(log.getByRole('alert')).toHaveTextContent('Couldn’t send the message.')
    answer({ 'team:send': team.answers['team:send'] })
    // On a slow machine the next look at the conversation has brought it by now.
    ;(button('Retry').query() as HTMLElement | null)?.click()
    await expect.element(log.getByRole('alert')).not.toBeInTheDocument()
    look(true)
    await expect.poll(() => timesSaid('Wake the officer')).toBe(1)
    // Each attempt has to carry the same `clientId`. The example service recognises the message by
    // it and answers with the one it has, which is why the text appears once.
    expect(
      new Set(callsOf('team:send').map(([, sent]) => (sent as { clientId: string }).clientId)).size,
    ).toBe(1)
  })

  test('what was written offline is sent when the connection returns, also from another conversation', async () => {
    await open(pathOf(WITH_JONAS))
    // Has to be replaced by the working answer before the connection returns, or the second
    // attempt would be refused too.
    answer({ 'team:send': () => refused('You’re offline.', 'network_error') })
    await connection(false)
    await write('See https://halden.example/quay.')
    await expect.element(log.getByRole('status')).toBeVisible()
    // While offline, a message that couldn't go out is waiting, not failed.
    await expect.element(log.getByRole('alert')).not.toBeInTheDocument()
    await with_(/^Tidewatch/).click()
    answer({ 'team:send': team.answers['team:send'] })
    await connection(true)
    // The refused attempt and the one after the connection came back. Tidewatch is on the screen
    // by then, so sending can't depend on the conversation being open.
    await expect.poll(() => callsOf('team:send')).toHaveLength(2)
    await with_(/^Jonas Weber/).click()
    // The full stop that ended the sentence isn't part of the link.
    const link = page.getByRole('link', { name: 'https://halden.example/quay', exact: true })
    await expect.element(link).toHaveAttribute('href', 'https://halden.example/quay')
    await expect.element(log.getByRole('alert')).not.toBeInTheDocument()
  })

  test('what was on its way when the window was reloaded is sent, whatever is on the screen then', async () => {
    const { unmount } = await open(pathOf(WITH_JONAS))
    let name = ''
    answer({
      'team:send': () => {
        // The list of unsent messages is in the storage by the time the service is called. The key
        // is found by its ending, as what stands before it is left to the app.
        name = Object.keys(localStorage).find(key => key.endsWith(`team.unsent.${WITH_JONAS.id}`)) ?? ''
        return refused('No.', 'forbidden')
      },
    })
    await write('Wake the officer')
    await expect.element(log.getByRole('alert')).toBeVisible()
    await unmount()
    const left = localStorage.getItem(name)!
    // The one stored message serves as a pattern for two more, so the test needn't spell out the
    // stored form.
    const [refusedOne] = JSON.parse(left)
    const onItsWay = { ...refusedOne, clientId: 'c2', id: 'local:c2', text: 'He sleeps' }
    // Differs from the one before only in its ids and its early time, so its age alone decides
    // what becomes of it.
    const old = { ...onItsWay, clientId: 'c3', id: 'local:c3', createdAt: '2026-01-01T08:00:00.000Z' }
    // The state in which a reload catches a message that was being sent.
    const sending = { status: 'sending', attachments: [] }
    const texts = [refusedOne, ...[onItsWay, old].map(message => ({ ...message, local: sending }))]
    await openProjectScreen('/projects', team.answers)
    // Written before the render, so the app finds the three when it starts, and on a screen that
    // isn't the messages.
    localStorage.setItem(name, JSON.stringify(texts))
    await render(<App />)
    // Exactly one is sent. The refused one is left to the user, and the old one is no longer sent
    // by itself.
    await expect.poll(() => callsOf('team:send').map(([, sent]) => sent)).toMatchObject([{ clientId: 'c2' }])
  })

  test('a line that breaks for a moment keeps no message back', async () => {
    await open(pathOf(WITH_JONAS))
    answer({
      'team:send': () => {
        // The answer replaces itself with the working one, so just the first attempt fails.
        answer({ 'team:send': team.answers['team:send'] })
        return refused('Couldn’t reach the Pipeline API.', 'network_error')
      },
    })
    await write('See https://halden.example/@jonas')
    // The second attempt comes without a click and without any change of the connection.
    await expect.poll(() => callsOf('team:send')).toHaveLength(2)
    // An "@" within an address must not break the link apart as if it were a mention.
    const link = page.getByRole('link', { name: 'https://halden.example/@jonas', exact: true })
    await expect.element(link).toBeVisible()
    await expect.element(log.getByRole('alert')).not.toBeInTheDocument()
  })

  test('what is written during a short break comes after what the break kept back', async () => {
    await open(pathOf(WITH_JONAS))
    answer({
      'team:send': () => {
        answer({ 'team:send': team.answers['team:send'] })
        return refused('Couldn’t reach the Pipeline API.', 'network_error')
      },
    })
    await write('First')
    await write('Second')
    const texts = () => callsOf('team:send').map(([, message]) => (message as { text: string }).text)
    // "Second" isn't sent until "First" has got through on its second attempt, so the two can't
    // change places.
    await expect.poll(texts).toEqual(['First', 'First', 'Second'])
  })

  test('a message that is too long stays where it is written, and says so', async () => {
    await open(pathOf(WITH_JONAS))
    // One character over the limit of 4,000.
    await field.fill('a'.repeat(4001))
    await expect
      .element(page.getByText(/^A message has at most 4,000 characters, and this one 4,001/))
      .toBeVisible()
    await expect.element(button('Send')).toBeDisabled()
    await field.fill('')
  })

  test('what is being written waits in its conversation, with what was attached', async () => {
    await open(pathOf(WITH_JONAS))
    // One click picks both example files. Only the picture is looked for, as it can be sent.
    await button('Attach files').click()
    await expect.element(button('Remove quay.png')).toBeVisible()
    await field.fill('Half a sen')
    await with_(/^Tidewatch/).click()
    await expect.element(field).toHaveValue('')
    await expect.element(button('Remove quay.png')).not.toBeInTheDocument()
    await with_(/^Jonas Weber/).click()
    await expect.element(field).toHaveValue('Half a sen')
    await expect.element(button('Remove quay.png')).toBeVisible()
  })

  test('a discarded message is gone', async () => {
    // This conversation has no messages, so after discarding it must look empty again.
    await open(pathOf(WITH_MAXIMILIANE))
    await expect.element(page.getByText(/^Say hi to Maximiliane — or share/)).toBeVisible()
    // A refusal that no further attempt would change, so the message stays with "Discard" beside
    // it.
    answer({ 'team:send': () => refused('Keep the message under 4,000 characters.', 'validation_failed') })
    await write('Too long')
    await button('Discard').click()
    await expect.element(page.getByText('No messages yet').first()).toBeVisible()
    expect(timesSaid('Too long')).toBe(0)
  })
})

test('a conversation is read when somebody looks at it, not before', async () => {
  focused = false
  await open(pathOf(WITH_JONAS))
  await expect.element(log.getByText('The smoke test got no answer.')).toBeVisible()
  // Going offline and back makes the window ask for messages again without anybody looking at it.
  await connection(false)
  await connection(true)
  // Waits for that second question. Otherwise the check below might pass just because nothing had
  // happened yet.
  await expect.poll(() => callsOf('team:messages').length).toBeGreaterThan(1)
  expect(callsOf('team:read')).toEqual([])
  look(true)
  // One call for the whole conversation, with its newest message, the third.
  await expect.poll(() => callsOf('team:read')).toEqual([[WITH_JONAS.id, `msg_${WITH_JONAS.id}_3`]])
})

test('the view stays with the reader, and with the newest message while they are there', async () => {
  await open(pathOf(ABOUT_TIDEWATCH))
  const list = log.element()
  // Allows for fractions of a pixel in the scroll position.
  const atEnd = () => Math.abs(list.scrollHeight - list.clientHeight - list.scrollTop) < 2
  await expect.poll(atEnd).toBe(true)
  team.say(AIKO, ABOUT_TIDEWATCH.id, 'One more')
  look(true)
  await expect.element(log.getByText('One more')).toBeInViewport()
  await atRest()

  // At 0, older messages are added above the reader. At 200, a new one arrives below. In neither
  // case may the text in view move.
  for (const top of [0, 200]) {
    list.scrollTop = top
    // Gives the list two frames to notice the new scroll position before anything changes.
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
    // Takes the first text that starts more than 250 pixels below the top of the window, and
    // follows that same element through the change.
    const [seen] = log
      .getByText(/./)
      .elements()
      .filter(each => each.getBoundingClientRect().top > 250)
    const before = seen!.getBoundingClientRect().top
    const height = list.scrollHeight
    if (top === 0) {
      await button('Load earlier messages').click()
    } else {
      team.say(AIKO, ABOUT_TIDEWATCH.id, 'Unseen')
      look(true)
    }
    // The place is compared only once the list has grown, as before that it would be unchanged
    // anyway.
    await expect.poll(() => list.scrollHeight).toBeGreaterThan(height)
    await new Promise(requestAnimationFrame)
    expect(Math.abs(seen!.getBoundingClientRect().top - before)).toBeLessThan(2)
  }
  // The reader is still further up here. Writing something oneself brings the view to the end all
  // the same.
  await write('My own')
  await expect.poll(atEnd).toBe(true)
})

describe('attachments', () => {
  test('are opened, saved and looked at', async () => {
    await open(pathOf(WITH_JONAS))
    const { file, stage, picture } = ATTACHMENTS
    // Two stages, the second in a project that doesn't exist. Further down, `.last()` opens that
    // one and `.first()` the real one.
    team.say(JONAS, WITH_JONAS.id, 'Here', file, stage, picture, {
      ...stage,
      projectId: 'prj_gone',
      projectName: 'Gone',
    })
    look(true)
    const { name } = picture as { name: string }
    await button(`View ${name}`).click()
    const dialog = page.getByRole('dialog', { name })
    await expect.element(dialog).toHaveFocus()
    await expectAccessible()
    await userEvent.keyboard('{Escape}')
    await expect.element(dialog).not.toBeInTheDocument()
    // Closing gives the focus back to the button that opened the dialog, so keyboard users keep
    // their place.
    await expect.element(button(`View ${name}`)).toHaveFocus()

    const save = log.getByRole('button', { name: 'Save' }).first()
    await save.click()
    await expect
      .element(page.getByRole('status').filter({ hasText: /^Saved .* to ~\/Downloads/ }))
      .toBeVisible()
    // A success without a path: nothing was saved, so nothing may be announced. The earlier notice
    // is dismissed first, or it would still be there.
    answer({ 'team:save-file': () => ok(null) })
    await button('Dismiss').click()
    await save.click()
    await expect.element(page.getByText(/^Saved/)).not.toBeInTheDocument()

    await log.getByRole('button', { name: 'Open' }).last().click()
    await expect.element(page.getByText('Gone isn’t available anymore.')).toBeVisible()
    await log.getByRole('button', { name: 'Open' }).first().click()
    await expectPath('/pipeline/stage/2')
  })

  test('a picture that can’t be drawn is a file', async () => {
    await open(pathOf(WITH_JONAS), { 'team:file-preview': () => ok('data:image/png;base64,AAAA') })
    // The type says nothing about a picture, so the ending has to, and in capitals. The preview is
    // therefore asked for once, and its data can't be drawn.
    const broken = {
      kind: 'file',
      fileId: 'blob_broken',
      name: 'BROKEN.PNG',
      contentType: 'application/octet-stream',
      sizeBytes: 2000,
    } as const
    team.say(JONAS, WITH_JONAS.id, 'Look', broken)
    look(true)
    await expect.poll(() => callsOf('team:file-preview').length).toBe(1)
    await expect.element(log.getByRole('button', { name: 'Save' })).toBeVisible()
    await expect.element(button('View BROKEN.PNG')).not.toBeInTheDocument()
  })

  test('go along once they are uploaded; what can’t is taken out first', async () => {
    await open(pathOf(WITH_JONAS), {
      'pipeline:list-projects': () => ok([card('Clinic Intake'), card('Tidewatch')]),
    })
    await button('Attach files').click()
    await expect.element(page.getByTitle('harbour tour.mp4 is larger than 20.0 MB.')).toBeVisible()
    // The film of 90,000,000 bytes is refused before any upload.
    expect(callsOf('team:upload')).toEqual([['pick_picture']])
    answer({ 'team:pick-files': () => Promise.reject(new Error('Install zenity or kdialog.')) })
    await button('Attach files').click()
    await expect.element(page.getByText('Install zenity or kdialog.')).toBeVisible()
    answer({ 'team:pick-files': team.answers['team:pick-files'] })
    // The film is still among the attachments, and blocks sending until it is removed.
    await expect.element(button('Send')).toBeDisabled()
    // Each click picks two files. The first pick left two, the failed one none, and the next makes
    // four. The last would make six, over the limit of five, and none of it is taken: without the
    // two films, two pictures remain.
    for (const _ of [1, 2]) await button('Attach files').click()
    await expect.element(page.getByText('Attach at most 5 items to a message.')).toBeVisible()
    for (const _ of [1, 2]) await button('Remove harbour tour.mp4').first().click()

    const stages = TIDEWATCH.stages as unknown as Project['stages']
    answer({
      'pipeline:get-project': () => ok({ id: TIDEWATCH.id, name: TIDEWATCH.name, stages } as Project),
      'pipeline:get-artifacts': () =>
        ok([{ id: 'art_1', stageNumber: 2, fileName: 'PRODUCT.md', currentVersion: 3 } as Artifact]),
    })
    await button('Attach stage or artifact').click()
    await page.getByRole('combobox', { name: 'Project' }).click()
    await page.getByRole('option', { name: 'Tidewatch' }).click()
    await expect.poll(() => callsOf('pipeline:get-project').at(-1)).toEqual([TIDEWATCH.id])
    // The name holds the stage number with two digits and the artifact's current version.
    await button(/PRODUCT\.md.*02 · v3/).click()
    await expect.element(field).toHaveFocus()
    await button('Send').click()
    await expect.element(log.getByText(/Tidewatch · Stage 02 · v3/)).toBeVisible()
    // The text may be empty if something is attached. The order is that in which the items were
    // added.
    expect(callsOf('team:send')[0]![1]).toMatchObject({
      text: '',
      attachments: [
        { kind: 'file', fileId: 'blob_pick_picture' },
        { kind: 'file', fileId: 'blob_pick_picture' },
        { kind: 'artifact', artifactId: 'art_1', version: 3 },
      ],
    })
    await expect.element(with_(/^Jonas Weber/)).toHaveTextContent('Shared an attachment')
  })
})

test('members are mentioned with a few keys', async () => {
  await open(pathOf(WITH_JONAS))
  const began = Date.now()
  await field.click()
  // An "@" straight after a letter is part of an address, so no list opens.
  await userEvent.keyboard('mail@')
  const list = page.getByRole('listbox', { name: 'Mention someone' })
  await expect.element(list).not.toBeInTheDocument()
  await userEvent.keyboard(' @')
  await expect.element(list.getByRole('option').first()).toHaveTextContent('Jonas Weber')
  await expectAccessible()
  // Up goes round from the first to the last, down comes back to the first, and down again reaches
  // the second, Aiko. Tab takes her.
  await userEvent.keyboard('{ArrowUp}{ArrowDown}{ArrowDown}{Tab}')
  await expect.element(field).toHaveValue('mail@ @Aiko Tanaka ')
  await userEvent.keyboard('@sam{Escape}{Shift>}{Enter}{/Shift}ok')
  await expect.element(field).toHaveValue('mail@ @Aiko Tanaka @sam\nok')
  await button('Add an emoji').click()
  await button('Insert 🚀').click()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('!{Enter}')
  await expect.element(log.getByText('@Aiko Tanaka')).toHaveProperty('tagName', 'STRONG')
  // The emoji went in at the caret, after "ok", and what was typed next stands behind it.
  expect(callsOf('team:send')[0]![1]).toMatchObject({ text: 'mail@ @Aiko Tanaka @sam\nok🚀!' })
  // Once in 4 s, however much is typed.
  const told = callsOf('team:typing').length
  expect(told).toBeGreaterThan(0)
  // The bound grows with the time the test took: after 9 seconds, at most 1 + 2 = 3 calls.
  expect(told).toBeLessThanOrEqual(1 + Math.floor((Date.now() - began) / 4000))
})

describe('a conversation is opened', () => {
  test('by itself the newest, or the one that another screen asks for', async () => {
    const places = placesShown()
    await open('/team/messages')
    // The newest message about Tidewatch is from just now, the last one with Jonas half an hour
    // old.
    await expectPath(pathOf(ABOUT_TIDEWATCH))
    expect(callsOf('team:viewing').at(-1)).toEqual([ABOUT_TIDEWATCH.id])
    // Asks for both. The member wins, and as there is no conversation with Lena yet, it is made.
    await router.navigate(`/team/messages?member=${LENA.id}&project=prj_x`)
    await expectPath(`/team/messages/cnv_${LENA.id}`)
    await expect.element(page.getByRole('heading', { name: 'Lena Berg' })).toBeVisible()
    await expect.element(button('Open their stage')).toBeDisabled()
    expect(places.at(-1)).toBe(`/team/messages/cnv_${LENA.id}`)
    await router.navigate('/team/messages?member=mbr_gone')
    await expect.element(page.getByRole('alert')).toHaveTextContent('This member doesn’t exist.')
    // A member who can't be found leaves the conversation that was open before.
    await expectPath(`/team/messages/cnv_${LENA.id}`)
    // Who was talked with before is found without the service, and nobody else's conversation comes in their place.
    answer({ 'team:open': () => refused('Couldn’t reach the Pipeline API.', 'network_error') })
    await router.navigate(`/team/messages?member=${JONAS.id}`)
    await expectPath(pathOf(WITH_JONAS))
    await router.navigate('/projects')
    // Leaving the screen tells the service that no conversation is being looked at.
    await expect.poll(() => callsOf('team:viewing').at(-1)).toEqual([null])
  })

  test('with whoever is searched for', async () => {
    await open(pathOf(WITH_JONAS))
    const search = conversations.getByRole('searchbox')
    await search.fill(' nobody ')
    await expect.element(page.getByText('Nobody and no project matches “nobody”.')).toBeVisible()
    // Jonas has a conversation already, so the search finds that and offers no new one.
    await search.fill('jonas')
    await expect.element(page.getByText('Start a conversation')).not.toBeInTheDocument()
    await search.fill('e')
    await with_('Clinic Intake · team').click()
    await expectPath('/team/messages/cnv_prj_clinic-intake')
    // Starting a conversation ends the search.
    await expect.element(search).toHaveValue('')

    await button('New message').click()
    const dialog = page.getByRole('dialog', { name: 'New message' })
    await expect.element(dialog.getByRole('searchbox')).toHaveFocus()
    await expectAccessible()
    // The name has no "@", so he can only be found by his e-mail address.
    await userEvent.keyboard('samuel@')
    answer({ 'team:open': () => refused('They have left.', 'not_found') })
    await dialog.getByRole('button', { name: 'Samuel Okafor' }).click()
    // A refusal is shown in the dialog, which stays open for another try.
    await expect.element(dialog.getByRole('alert')).toHaveTextContent('They have left.')
    answer({ 'team:open': team.answers['team:open'] })
    await dialog.getByRole('button', { name: 'Samuel Okafor' }).click()
    await expect.element(dialog).not.toBeInTheDocument()
    await expectPath('/team/messages/cnv_mbr_samuel')
    await page.getByRole('button', { name: 'More', exact: true }).click()
    await expect.element(page.getByRole('menuitem', { name: /samuel@halden.example/ })).toBeVisible()
  })

  test('unless it isn’t there, or nobody can tell', async () => {
    await open(pathOf(WITH_JONAS))
    await router.navigate('/team/messages/cnv_gone')
    await expect.element(page.getByText('This conversation isn’t available')).toBeVisible()
    // Unlike an unknown conversation, a failed connection shows its own message and can be tried
    // again.
    answer({ 'team:conversation': () => refused('It is away.', 'network_error') })
    await router.navigate('/team/messages/cnv_new')
    await expect.element(page.getByText('It is away.')).toBeVisible()
    // Only the conversation is answered. The example service doesn't know "cnv_new", so it still
    // refuses to give its messages.
    answer({ 'team:conversation': () => ok({ ...WITH_JONAS, id: 'cnv_new', title: 'Rui' }) })
    await button('Try again').click()
    await expect.element(page.getByRole('heading', { name: 'Rui' })).toBeVisible()
    // The messages of the new conversation can't be loaded either.
    await expect.element(page.getByText('Couldn’t load the conversation')).toBeVisible()
    await expect.element(field).toBeDisabled()
  })
})

test('reads well, for everybody', async () => {
  // The longest of the conversations: it has pictures, files, code, links, a very long word and a
  // failed stage.
  await open(pathOf(ABOUT_TIDEWATCH))
  await expectAccessible()
})

/*
 * Runs the drawer in a browser against a faked bridge and checks a conversation through sending,
 * answering, approving, resetting and reading aloud. Each drawer test begins with `open`, which
 * sets the first answers and renders. After that the test replaces single answers with `answer`
 * and reports activity with `push`. A replacement must come before the step that asks for it,
 * since mounting, polling and clicking ask at once. The last test needs no drawer and checks the
 * wording of activities alone.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Result } from '../../../main/core/result'
import type { SpeechClip, TalkThread, TalkThreadMessage } from '../../../main/team/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { JONAS } from '../../team/common/for-tests'
import { exampleTeam } from '../../team/messages/for-tests'
import { AuthProvider, useWorkspace, WorkspaceProvider } from '../../ui/session'
import { TalkDrawer } from '.'
import { activityLabel } from './activity-label'
import type { TalkDrawerProps } from './talk-drawer'

/**
 * Drafts and conversations are kept by teammate id outside the drawer, so each `open` uses an id
 * of its own: quill_1, then quill_2. With a fixed id, one test could find the draft or turn of
 * another.
 */
let drawers = 0

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox', { name: 'Message to Quill' })
const log = page.getByRole('log')

/**
 * The id is made from the text, so messages in one thread need different texts. Without `authorId`
 * the message counts as the user's own and is headed “You”.
 */
function said(
  author: TalkThreadMessage['author'],
  text: string,
  authorId = me().membership!.id,
): TalkThreadMessage {
  // The time matters: a thread that ends with a user's message less than 30 minutes old counts as
  // waiting for an answer and is polled.
  const createdAt = new Date().toISOString()
  return { id: `msg_${text}`, threadId: 'quill', author, authorId, text, createdAt }
}

/**
 * Mounts the drawer only once `me` is there, so that its first render already knows the user's
 * membership and permissions.
 */
const Ready = (props: TalkDrawerProps) => useWorkspace().me && <TalkDrawer {...props} />

/** Quill's drawer, with what was said before. */
async function open(...messages: TalkThreadMessage[]) {
  const teammate = { id: `quill_${++drawers}`, name: 'Quill', roleTitle: 'Product lead' }
  await openProjectScreen('/', {
    ...exampleTeam().answers,
    'agentic-team:thread': () => ok({ messages }),
  })
  const onTurn = vi.fn()
  // A function, so that a test can unmount the drawer and open it again for the same teammate.
  // Both times get the same `onTurn`, whose calls are therefore counted together.
  const drawer = () =>
    render(
      <AuthProvider>
        <WorkspaceProvider>
          <main style={{ display: 'flex', justifyContent: 'end', height: '100vh' }}>
            <Ready teammate={teammate} onClose={() => {}} onTurn={onTurn} />
          </main>
        </WorkspaceProvider>
      </AuthProvider>,
    )
  return { teammate, onTurn, drawer, shown: await drawer() }
}

/**
 * A promise that the test settles by hand, to look at the state while a request is open. The
 * executor runs at once, so `give` is already the real `resolve` when it is returned.
 */
function later<T>() {
  let give = (_: T) => {}
  const promise = new Promise<T>(resolve => {
    give = resolve
  })
  return { promise, give }
}

test('what is sent stands there at once, and what the teammate does until it answers', async () => {
  const { teammate, onTurn, drawer, shown } = await open()
  await expect.element(page.getByText(/^Ask Quill about the current stage/)).toBeVisible()
  await expect.element(button('New session')).toBeDisabled()
  await expect.element(field).toHaveFocus()
  // Enter in an empty field must send nothing. The exact list of calls below would show an extra
  // one.
  await userEvent.keyboard('{Enter}')
  const turn = later<Result<TalkThread>>()
  answer({ 'agentic-team:talk': () => turn.promise })
  await field.fill('Is it ready?')
  // Shift+Enter breaks the line and the last Enter sends, which gives “Is it ready?\nReally?”.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}Really?{Enter}')
  expect(callsOf('agentic-team:talk')).toEqual([[teammate.id, 'Is it ready?\nReally?']])
  await expect.element(log).toHaveTextContent(/You.*Is it ready\? Really\?.*Quill/)
  await expect.element(page.getByRole('status', { name: 'Quill is thinking…' })).toBeVisible()
  await expect.element(field).toBeDisabled()
  // Activity of all teammates comes through one channel, and the drawer drops what has another id.
  push('agentic-team:activity', {
    teammateId: 'forge',
    activity: { phase: 'writing' },
  })
  push('agentic-team:activity', {
    teammateId: teammate.id,
    activity: { phase: 'tool', summary: '● Read SPEC.md' },
  })
  await expect.element(page.getByText('Reading SPEC.md…')).toBeVisible()
  await expectAccessible()

  // Closed and opened again in the middle of it, when the thread has the message.
  const question = said('user', 'Is it ready?\nReally?')
  // Must be set before the drawer is mounted again, because mounting reads the thread.
  answer({ 'agentic-team:thread': () => ok({ messages: [question] }) })
  await shown.unmount()
  await drawer()
  await expect.element(page.getByText('Is it ready?')).toBeVisible()
  // The turn still holds the message as it was sent, and the thread now has it under another id.
  // It may be shown only once.
  expect(page.getByRole('article').elements()).toHaveLength(1)
  const reply = said('teammate', 'Look: ![the quay](https://spy.example/?words) **Yes.**')
  // Settles the request of the first drawer, which is gone. The second one gets the reply through
  // the conversation they share.
  turn.give(ok({ messages: [question, reply] }))
  const picture = page.getByRole('link', { name: 'the quay' })
  await expect.element(picture).toHaveAttribute('href', 'https://spy.example/?words')
  // A picture would be fetched as soon as it is shown, and its address can carry words of the
  // conversation to a foreign host. As a link, it asks for nothing until it is clicked.
  expect(document.querySelector('[src*="spy.example"]')).toBeNull()
  // This drawer opened with the field disabled, so it took the focus itself. The composer made
  // after the turn finds its field inside the focused element and moves the focus there.
  await expect.element(field).toHaveFocus()
  expect(onTurn).toHaveBeenCalledOnce()
  await expectAccessible()
})

test('the answer to what was asked before the window was reloaded comes by itself', async () => {
  // Only intervals are faked, to move the poll on by hand. The date stays real, as the age of the
  // question is measured with it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const question = said('user', 'Is it ready?')
  const { teammate } = await open(question)
  await expect.element(page.getByText('Is it ready?')).toBeVisible()
  // No turn runs in this window, so the typing line appears only because an answer is due and
  // activity has been heard of.
  push('agentic-team:activity', { teammateId: teammate.id, activity: { phase: 'writing' } })
  await expect.element(page.getByRole('status')).toBeVisible()
  answer({ 'agentic-team:thread': () => ok({ messages: [question, said('teammate', 'Yes.')] }) })
  // Exactly one polling interval.
  vi.advanceTimersByTime(5000)
  await expect.element(page.getByText('Yes.')).toBeVisible()
  await expect.element(page.getByRole('status')).not.toBeInTheDocument()
})

test('words that never arrived are given back, and others’ words aren’t deleted unasked', async () => {
  const his = said('user', 'His', JONAS.id)
  // `answers` points to the colleague's message, which puts “to” and his name in the head of the
  // reply.
  await open(said('user', 'Mine'), his, { ...said('teammate', 'Both.'), answers: his.id })
  await expect.element(log).toHaveTextContent(/You.*Mine.*Jonas Weber.*His.*Quill.*to Jonas Weber.*Both\./)
  answer({ 'agentic-team:talk': () => refused('Couldn’t reach the Pipeline API.') })
  await field.fill('Hello?')
  await button('Send').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t reach the Pipeline API.')
  await expect.element(field).toHaveValue('Hello?')
  await expect.element(log).not.toHaveTextContent('Hello?')

  answer({ 'agentic-team:reset-talk': () => ok({ messages: [] }) })
  // Because a colleague has written here, the button opens a question instead of deleting at once.
  await button('New session').click()
  await button('Cancel').click()
  expect(callsOf('agentic-team:reset-talk')).toEqual([])
  await button('New session').click()
  await button('Delete and start anew').click()
  await expect.element(page.getByText(/^Ask Quill/)).toBeVisible()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
})

test('a stage in review is approved beside the conversation too, and who doesn’t confirm it reads no error', async () => {
  const { teammate, onTurn, drawer, shown } = await open(said('user', 'Ship it'), said('teammate', 'Nice.'))
  await expect.element(page.getByText('Nice.')).toBeVisible()
  await expect.element(button(/Approve/)).not.toBeInTheDocument()
  // The answer below reads this variable at each call, so a new value counts from the next call
  // on.
  let inReview: number | null = 2
  answer({
    'agentic-team:in-review': () => ok(inReview),
    'agentic-team:approve': () => refused('You didn’t confirm it.', 'denied_by_user'),
  })
  await shown.unmount()
  await drawer()
  const approve = button('Approve stage 02…')
  await approve.click()
  // Waits until the refusal has been dealt with. Otherwise the missing alert would prove nothing.
  await expect.element(approve).toBeEnabled()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  expect(onTurn).not.toHaveBeenCalled()
  await expectAccessible()

  inReview = null
  answer({ 'agentic-team:approve': () => ok({ done: true }) })
  await approve.click()
  await expect.element(approve).not.toBeInTheDocument()
  expect(onTurn).toHaveBeenCalledOnce()
  // The refused try and the confirmed one, each with the teammate's id alone.
  expect(callsOf('agentic-team:approve')).toEqual([[teammate.id], [teammate.id]])
})

/** Some seconds of silence. */
function silence(seconds: number): SpeechClip {
  // A WAV header of 44 bytes, then 8000 one-byte samples a second: ten seconds make 80044 bytes.
  const bytes = new DataView(new ArrayBuffer(44 + seconds * 8000))
  const write = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries()) bytes.setUint8(at + index, letter.charCodeAt(0))
  }
  write(0, 'RIFF')
  // The size in a RIFF header leaves out the first 8 bytes. Numbers in it are little-endian, hence
  // `true`.
  bytes.setUint32(4, bytes.byteLength - 8, true)
  write(8, 'WAVEfmt ')
  for (const [at, value] of [
    [16, 16],
    [24, 8000],
    [28, 8000],
  ] as const) {
    bytes.setUint32(at, value, true)
  }
  // Uncompressed sound, one channel, one byte per sample frame, 8 bits per sample.
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const) {
    bytes.setUint16(at, value, true)
  }
  write(36, 'data')
  bytes.setUint32(40, seconds * 8000, true)
  // Samples of 8 bits are unsigned, so silence is the middle value 128, not 0.
  const sound = new Uint8Array(bytes.buffer).fill(128, 44)
  return { mime: 'audio/wav', audio: btoa(String.fromCharCode(...sound)), model: 'm' }
}

test('one reply is read aloud at a time, until it ends or is stopped', async () => {
  await open(said('teammate', 'One.'), said('teammate', 'Two.'))
  const [one, two] = [0, 1].map(index => page.getByRole('article').nth(index))
  // One button changes its name between the two words, so the pattern finds it in both states.
  const listen = (message = one) => message!.getByRole('button', { name: /Listen|Stop/ })
  answer({ 'agentic-team:speak': () => ok(silence(10)) })
  await listen(one).click()
  await expect.element(listen(one)).toHaveTextContent('Stop')
  const second = later<Result<SpeechClip>>()
  answer({ 'agentic-team:speak': () => second.promise })
  await listen(two).click()
  // The first reply still plays while the second is fetched. Stopping it also gives up the second,
  // whose clip arrives below and mustn't be played.
  await listen(one).click()
  await expect.element(listen(one)).toHaveTextContent('Listen')
  second.give(ok(silence(10)))
  // Once the button isn't busy, the late clip has been handled, and “Listen” shows that it was
  // dropped.
  await expect.element(listen(two)).not.toHaveAttribute('aria-busy')
  await expect.element(listen(two)).toHaveTextContent('Listen')

  // Short enough to end by itself, which must bring “Listen” back without a click.
  answer({ 'agentic-team:speak': () => ok(silence(1)) })
  await listen(two).click()
  await expect.element(listen(two)).toHaveTextContent('Stop')
  await expect.element(listen(two)).toHaveTextContent('Listen')
  answer({ 'agentic-team:speak': () => refused('Nothing to read aloud.') })
  await listen(one).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Nothing to read aloud.')
})

// A leading bullet is dropped, some tools get words of their own, others stay as written, and an
// ellipsis that is already there isn't doubled.
test.each([
  ['Read  docs/SPEC.md', 'Reading docs/SPEC.md…'],
  ['● glob **/*.md', 'Quill is searching the project…'],
  ['Edit SPEC.md', 'Edit SPEC.md…'],
  ['Waiting…', 'Waiting…'],
])('“%s” is shown as “%s”', (summary, label) =>
  expect(activityLabel('Quill', { phase: 'tool', summary })).toBe(label),
)

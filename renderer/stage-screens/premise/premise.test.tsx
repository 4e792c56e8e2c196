/*
 * Renders the whole application in a browser against a fake bridge and uses it as a person would,
 * by role, label and keyboard. `answer` sets what a channel replies, and a later call for the same
 * channel replaces the reply; `push` delivers an event, and `callsOf` lists the arguments a
 * channel was called with. The outer `beforeEach` opens the stage’s screen, and the tests or their
 * `describe` block add the state of the stage. Unmounting and rendering again stands in for a
 * restart, which shows what outlives one.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { inIntegrations, type WayOn } from '../../../common/way-on'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { recordOf } from '../../integrations/for-tests'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import {
  APPROVED,
  ago,
  artifactOf,
  asking,
  commentOf,
  conversationOf,
  runOf,
  stageOf,
  view01,
} from '../for-tests'

/**
 * A reply for `workspace:resolve`: the usual member with three rights taken away. The reviewer’s
 * values are spread last, so they win over those of `me()`, and other permissions stay as they
 * are.
 */
function asReviewer() {
  const { permissions, ...rest } = me()
  const reviewer = { canApproveDocuments: false, canApproveCode: false, canDeploy: false }
  return ok({ status: 'ready' as const, me: { ...rest, permissions: { ...permissions!, ...reviewer } } })
}

/**
 * Without `exact`, a name also matches as a part of a longer one, whatever its case: “Approve
 * SPEC.md” would find “Save and approve SPEC.md” too.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string | RegExp) => page.getByRole('textbox', { name, exact: true })
/**
 * A function, so that `expect.poll` reads the path anew at each attempt.
 */
const path = () => router.state.location.pathname
/**
 * Tests look for these very words. The second heading is also the section `who-it-is-for`, to
 * which a comment is anchored further down.
 */
const DOCUMENT = '# Tidewatch\n\nIt wakes the officer on duty.\n\n## Who it is for\n\nSmall harbours.\n'

/**
 * The order of the options counts: the officer is number 2 and one arrow key below “Everyone”, and
 * moving “Few false alarms” down by one puts “Early calls” first.
 */
const QUESTIONS = asking('Two things:', [
  {
    question: 'Who is called first?',
    kind: 'single',
    options: ['Everyone', 'The officer on duty'],
    other: true,
  },
  { question: 'What matters most?', kind: 'rank', options: ['Few false alarms', 'Early calls'] },
])
const run = runOf(1)
/**
 * The agent has asked and waits. The failed states further down are built from this one as well,
 * so a change here reaches them.
 */
const answering = view01({
  stage: stageOf(1, { status: 'running' }),
  run,
  runs: [run],
  phase: 'answering',
  waits: 'Your answers',
  approves: null,
  conversation: conversationOf({ kind: 'user', text: 'Warn small harbours.' }, QUESTIONS),
})
/**
 * What the start, answer, reply and retry channels return when they succeed: nothing is waited
 * for, and the agent is at work.
 */
const thinking = { ...answering, waits: null, working: { since: ago(0), activity: 'Claude is thinking…' } }
/**
 * The SPEC is at version 2 here, so a change by hand is offered as v3.
 */
const reviewing = view01({
  stage: stageOf(1, { status: 'needs_review' }),
  run,
  runs: [run],
  phase: 'spec_review',
  conversation: conversationOf({
    kind: 'artifact',
    fileName: 'SPEC.md',
    version: 2,
    words: 1234,
    sections: 1,
  }),
  brainstorm: artifactOf('brainstorm.md', 1),
  spec: artifactOf('SPEC.md', 2),
})

// The state of the stage is left out on purpose: it has to be set before `App` is rendered.
beforeEach(async () => {
  await openProjectScreen('/pipeline/stage/1', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'pipeline:get-artifact-content': () => ok(DOCUMENT),
    'comments:list': () => ok([]),
  })
})

// The count includes all four commits, the revert and the draft among them. The command for
// leaving one out starts with `c0ffee1`, the first seven characters of its sha; neither the revert
// nor the commit that it undoes comes before it.
test('what somebody has committed on the stage’s branch themselves is named before it is approved', async () => {
  const ownCommits = [
    { sha: 'beef001234', subject: 'Revert "An idea"' },
    { sha: 'f00d001234', subject: 'An idea' },
    { sha: 'c0ffee1234', subject: 'WIP: not for anybody yet' },
    { sha: 'decaf01234', subject: 'docs: a draft', isDraft: true },
  ]
  const place = { folder: '~/Plovin/shop', branch: 'plovin/stage-01-premise' }
  const approves = { what: 'SPEC.md', mark: 'spec-2', ownCommits, place }
  answer({ 'pipeline:stage01-state': () => ok({ ...reviewing, approves }) })
  await render(<App />)
  await expect
    .element(page.getByText('Approving merges 4 commits that somebody has made or merged by hand'))
    .toBeVisible()
  await expect
    .element(page.getByRole('list', { name: 'Commits by hand' }))
    .toHaveTextContent('c0ffee1 WIP: not for anybody yet')
  // An idea is undone already.
  await expect
    .element(page.getByText('To leave one out'))
    .toHaveTextContent('git switch plovin/stage-01-premise, then git revert --no-edit c0ffee1')
})

// Here the view brings finished sentences in `ownWork` instead of a list of commits, and they are
// shown word for word.
test('whoever has no clone is told of such a commit by those who have one', async () => {
  const ownWork = ['Somebody has committed “An idea” themselves: an approval merges that, too.']
  const approves = { what: 'SPEC.md', mark: 'spec-2', ownWork }
  answer({ 'pipeline:stage01-state': () => ok({ ...reviewing, approves }) })
  await render(<App />)
  await expect.element(page.getByText(ownWork[0]!)).toBeVisible()
})

test('what is there is shown offline without an error: the window’s banner says it once', async () => {
  answer({ 'pipeline:stage01-state': () => ok(reviewing) })
  // This first visit reads the document while the replies still succeed, so that there is
  // something to show once they don’t.
  const first = await render(<App />)
  await expect.element(page.getByText('It wakes the officer on duty.')).toBeVisible()
  await first.unmount()
  // One mock serves both channels, so its calls are counted together.
  const asked = vi.fn(() => refused('Can’t reach the Pipeline API.', 'offline'))
  answer({ 'pipeline:stage01-state': asked, 'pipeline:get-artifact-content': asked })
  const offline = { online: false, since: Date.now(), nextCheckAt: null, checking: false }
  push('connectivity:changed', offline)
  // The connection is reported as back when the test ends, or the tests after it would start
  // offline.
  onTestFinished(() => push('connectivity:changed', { ...offline, online: true }))
  await render(<App />)
  await expect.element(page.getByText('It wakes the officer on duty.')).toBeVisible()
  // Without this wait, the check for alerts could pass before a request has even been refused.
  await expect.poll(() => asked.mock.calls.length).toBeGreaterThan(1)
  await expect.element(page.getByText('No internet connection.')).toBeVisible()
  expect(page.getByRole('alert').elements()).toHaveLength(0)
})

test('how long ago something was stays true on a screen that is left open', async () => {
  // Only the clock and the intervals are faked. `setTimeout` stays real, so that whatever waits
  // with it goes on.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  // Taken after the clock is faked, so that the document’s age is measured on the same clock: 0 at
  // first, then 120,000 ms, which reads as 2 minutes.
  const spec = artifactOf('SPEC.md', 2, { updatedAt: new Date().toISOString() })
  answer({ 'pipeline:stage01-state': () => ok({ ...reviewing, spec }) })
  await render(<App />)
  await expect.element(page.getByText('Generated just now')).toBeVisible()
  vi.advanceTimersByTime(120_000)
  await expect.element(page.getByText('Generated 2 min ago')).toBeVisible()
})

test('what a colleague has written stands under their name', async () => {
  const mine = answering.conversation[0]!
  // A copy with an id of its own and another member. Only the list of members turns that member’s
  // id into a name, while the user’s own message is headed “You”.
  const theirs = { ...mine, id: 'theirs', member: 'mbr_jonas123' }
  answer({
    'pipeline:stage01-state': () => ok({ ...answering, conversation: [mine, theirs] }),
    'workspace:members': () => ok([{ id: 'mbr_jonas123', displayName: 'Jonas Weber', email: '' }]) as never,
  })
  await render(<App />)
  await expect.element(page.getByText('Jonas Weber', { exact: true })).toBeVisible()
  await expect.element(page.getByText('You', { exact: true })).toBeVisible()
})

// `AUTO_START` travels in the state of the navigation. It has to be gone from there after the
// start, since a state that stayed could start the stage again on the next visit.
test('whoever comes to start the stage finds it started, once', async () => {
  answer({ 'pipeline:stage01-state': () => ok(view01()), 'pipeline:stage01-start': () => ok(thinking) })
  await router.navigate('/pipeline/stage/1', { state: AUTO_START })
  await render(<App />)
  await expect.element(page.getByText('Claude is thinking…')).toBeVisible()
  expect(callsOf('pipeline:stage01-start')).toEqual([['prj_tidewatch']])
  expect(router.state.location.state).toBeNull()
})

describe('the agent’s questions', () => {
  beforeEach(() => answer({ 'pipeline:stage01-state': () => ok(answering) }))

  // The keys do all of the answering: the arrow checks the second option, Ctrl+Enter goes on to
  // the next question, and Alt+arrow moves the first item of the ranking down. Both the answers
  // and the place among the questions have to survive the unmount.
  test('are answered with the keyboard alone, and the answers outlive a reload', async () => {
    const first = await render(<App />)
    await expect.element(page.getByRole('radio', { name: 'Everyone' })).toHaveFocus()
    await expect.element(page.getByText('Waiting for you')).toBeVisible()
    await userEvent.keyboard('{ArrowDown}')
    await expect.element(page.getByRole('radio', { name: 'The officer on duty' })).toBeChecked()
    await userEvent.keyboard('{Control>}{Enter}{/Control}')
    await expect.element(page.getByText('2 of 2')).toBeVisible()
    await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}')
    await first.unmount()

    await render(<App />)
    await expect.element(page.getByText('2 of 2')).toBeVisible()
    // A refusal must leave the answers in place, because the same button sends them again below
    // without anything being filled in anew.
    answer({ 'pipeline:stage01-answer': () => refused('The coding agent is still working on this stage.') })
    await button('Send answers').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('still working on this stage')
    answer({ 'pipeline:stage01-answer': () => ok(thinking) })
    await button('Send answers').click()
    await expect.element(button('Stop')).toBeVisible()
    // The last call is the one that succeeded. A ranking is sent as one line of text, numbered in
    // the order the user gave it.
    expect(callsOf('pipeline:stage01-answer').at(-1)).toEqual([
      'prj_tidewatch',
      [
        { id: 'q1', question: 'Who is called first?', answer: 'The officer on duty' },
        { id: 'q2', question: 'What matters most?', answer: '1. Early calls · 2. Few false alarms' },
      ],
    ])

    // The same questions again are new ones.
    push('pipeline:stage01-event', answering)
    // Had the sent answers been kept, the questions would open at “2 of 2” again.
    await expect.element(page.getByText('1 of 2')).toBeVisible()
  })

  // The refusal names the tool and where to install it, and the test expects a button for that
  // beside the message.
  test('can’t be sent where one of the stage’s tools is missing, which is said until it is installed', async () => {
    const status = 'connected' as const
    const vask = { ...recordOf('vask'), here: { status, worksIn: [] } }
    answer({
      'integrations:list': () =>
        ok([{ ...recordOf('claude_code'), here: { status, installed: true } }, vask]),
      'pipeline:stage01-answer': () =>
        refused('VASK isn’t installed here.', 'vask_missing', { open: 'install', toolId: 'vask' }),
      'integrations:local-status': () => ok({ state: 'ready', signInModes: [] }) as never,
      'integrations:test-connection': () => ok({ ok: true }) as never,
    })
    await render(<App />)
    await page.getByText('Everyone', { exact: true }).click()
    // The ranking that follows isn’t touched: the answers can be sent with the order in which it
    // was offered.
    await userEvent.keyboard('{Control>}{Enter}{/Control}')
    await button('Send answers').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('VASK isn’t installed here.')
    await button('Install VASK').click()
    // `pipeline:stage01-answer` would still refuse, so it isn’t a second attempt that clears the
    // message.
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  })

  test('are answered by the numbers of their options, unless somebody writes', async () => {
    await render(<App />)
    const officer = page.getByRole('radio', { name: 'The officer on duty' })
    // Waiting for the first focus keeps it from being taken out of the text field later, while the
    // test types.
    await expect.element(page.getByRole('radio', { name: 'Everyone' })).toHaveFocus()
    await field('Message to the agent').fill('Within ')
    await userEvent.keyboard('2')
    // In a text field the digit is just text: “Within ” becomes “Within 2”, and no option is
    // chosen.
    await expect.element(field('Message to the agent')).toHaveValue('Within 2')
    await expect.element(officer).not.toBeChecked()
    ;(document.activeElement as HTMLElement).blur()
    // With the focus in no field, the same key chooses the second option and moves the focus to
    // it.
    await userEvent.keyboard('2')
    await expect.element(officer).toBeChecked()
    await expect.element(officer).toHaveFocus()
  })

  // The first attempt fails with a rejected promise, not with a refusal, so there is no message
  // from the other side and a general one is shown. The text has to survive both that and the
  // unmount, and is cleared only when the reply is accepted.
  test('can be put away for an answer in words, which is kept until it is taken', async () => {
    const first = await render(<App />)
    await button('Answer in your own words').click()
    await expect.element(page.getByText('1. Who is called first?')).toBeVisible()
    await expect.element(field('Message to the agent')).toHaveFocus()
    await field('Message to the agent').fill('The officer, always.')
    answer({ 'pipeline:stage01-reply': () => Promise.reject(new Error('gone')) })
    await userEvent.keyboard('{Control>}{Enter}{/Control}')
    await expect
      .element(page.getByRole('alert'))
      .toHaveTextContent('Something went wrong talking to the executor.')
    await first.unmount()

    await render(<App />)
    await expect.element(field('Message to the agent')).toHaveValue('The officer, always.')
    answer({ 'pipeline:stage01-reply': () => ok(thinking) })
    await button('Send to the agent').click()
    await expect.element(field('Message to the agent')).toHaveValue('')
    // The state that came back says that the agent is working, and nothing can be written until it
    // is done.
    await expect.element(field('Message to the agent')).toBeDisabled()
    // The field gives the keyboard back once the agent has answered.
    const review = view01({ ...answering, phase: 'brainstorm_review', conversation: [] })
    push('pipeline:stage01-event', review)
    await expect.element(field('Message to the agent')).toBeEnabled()
    await expect.element(page.getByText('Review the brainstorm')).toBeVisible()
    // The agent writes the SPEC from it, or changes it.
    push('pipeline:stage01-event', { ...review, working: thinking.working })
    // `gateOf` ignores the phase `brainstorm_review` while `working` is set, so the card goes back
    // to its general title although the phase is the same.
    await expect.element(page.getByText('Review the brainstorm')).not.toBeInTheDocument()
  })

  // The questions stay readable in the conversation, but nothing asks for an answer any more.
  // Waiting for the question’s text first makes sure that the conversation is there before the two
  // absences are checked.
  test('wait for nobody once the SPEC is approved without an answer', async () => {
    answer({
      'pipeline:stage01-state': () =>
        ok({ ...answering, phase: 'approved', stage: stageOf(1, APPROVED), spec: artifactOf('SPEC.md') }),
    })
    await render(<App />)
    await expect.element(page.getByText('1. Who is called first?')).toBeVisible()
    expect(page.getByText('Needs your input').elements()).toEqual([])
    expect(field('Message to the agent').elements()).toEqual([])
  })
})

test('a long conversation follows its end, and leaves the reader alone who has gone back', async () => {
  // Steps are numbered from 1, so the last one has the number `length`, and each longer talk
  // begins with all the steps of the shorter one.
  const talk = (length: number) =>
    view01({
      ...thinking,
      conversation: conversationOf(
        ...Array.from({ length }, (_, index) => ({ kind: 'tool' as const, text: `Step ${index + 1}` })),
      ),
    })
  answer({ 'pipeline:stage01-state': () => ok(talk(20_000)) })
  await render(<App />)
  await expect.element(page.getByText('Step 20000', { exact: true })).toBeInViewport()
  push('pipeline:stage01-event', talk(20_050))
  // The reader was at the end, so the view moves along with the 50 new steps.
  await expect.element(page.getByText('Step 20050', { exact: true })).toBeInViewport()

  const list = page.getByRole('log', { name: 'Messages' }).element()
  // Going back near the top brings earlier steps into the document. Step 19900 is awaited before
  // anything is measured, since steps added above would still shift the position.
  list.scrollTop = 100
  await expect.element(page.getByText('Step 19900', { exact: true })).toBeInTheDocument()
  const seen = page.getByText('Step 19960', { exact: true })
  const before = seen.element().getBoundingClientRect().top
  push('pipeline:stage01-event', talk(20_200))
  // In the document is enough here: the new end has arrived, but must not be scrolled to.
  await expect.element(page.getByText('Step 20200', { exact: true })).toBeInTheDocument()
  // Compared to the exact pixel: 150 steps were added below, and the line being read may not move.
  expect(seen.element().getBoundingClientRect().top).toBe(before)
  await button('Latest').click()
  await expect.element(page.getByText('Step 20200', { exact: true })).toBeInViewport()
})

describe('a document', () => {
  beforeEach(() => answer({ 'pipeline:stage01-state': () => ok(reviewing) }))

  // Follows one text through a conflict: typed on v2, kept over a restart, refused, set aside for
  // v3, brought back and saved as v4.
  test('that others have changed meanwhile costs nobody what they typed', async () => {
    // The etag is made from the version, 2 giving `e2`, so that the last check can tell which
    // version the text was saved against.
    const opened = (version: number, content: string) =>
      answer({
        'pipeline:stage01-open-editor': (_, file) =>
          ok({ file: file as 'SPEC.md', content, version, etag: `e${version}` }),
      })
    opened(2, DOCUMENT)
    answer({ 'pipeline:stage01-edit': () => refused('It changed.', 'conflict') })
    const first = await render(<App />)
    await button('Edit').click()
    await field('SPEC.md (Markdown)').fill('# Mine')
    await first.unmount()

    await render(<App />)
    await expect.element(field('SPEC.md (Markdown)')).toHaveValue('# Mine')
    // The draft remembers the version it was begun on, which is 2, and the button adds one.
    await button('Save as v3').click()
    await expect.element(page.getByText('SPEC.md changed while you were editing')).toBeVisible()
    // Another attempt with the old etag is ruled out until the newer version has been loaded.
    await expect.element(button('Save as v3')).toBeDisabled()
    // The label of the load button takes its number from the view, so the event has to come before
    // the click on “Load v3”.
    push('pipeline:stage01-event', { ...reviewing, spec: artifactOf('SPEC.md', 3) })
    opened(3, '# Theirs')
    await button('Load v3').click()
    await expect.element(field('SPEC.md (Markdown)')).toHaveValue('# Theirs')
    // Only the text is swapped. The version and the etag stay those of the v3 just loaded, which
    // is why the button then says v4 and `e3` is sent.
    await button('Bring it back').click()
    await expect.element(field('SPEC.md (Markdown)')).toHaveValue('# Mine')

    answer({ 'pipeline:stage01-edit': () => ok({ ...reviewing, spec: artifactOf('SPEC.md', 4) }) })
    await button('Save as v4').click()
    await expect.element(page.getByText('v4 · draft')).toBeVisible()
    expect(callsOf('pipeline:stage01-edit').at(-1)).toEqual(['prj_tidewatch', 'SPEC.md', '# Mine', 'e3'])
    await expect.element(field('SPEC.md (Markdown)')).not.toBeInTheDocument()
  })

  // When the document has been read, `useEditor` compares the stored draft with it and drops the
  // draft if both say the same, here “# Saved”.
  test('that was saved right before the application ended doesn’t come back as a draft', async () => {
    const first = await render(<App />)
    await expect.element(button('Edit')).toBeEnabled()
    answer({
      'pipeline:stage01-open-editor': () =>
        ok({ file: 'SPEC.md', content: DOCUMENT, version: 2, etag: 'e2' }),
    })
    await button('Edit').click()
    await field('SPEC.md (Markdown)').fill('# Saved')
    await first.unmount()

    // The text was stored, but the window had no time to forget what was typed.
    answer({
      'pipeline:stage01-state': () => ok({ ...reviewing, spec: artifactOf('SPEC.md', 3) }),
      'pipeline:get-artifact-content': () => ok('# Saved'),
    })
    await render(<App />)
    // The draft is only judged once the current text has been read. Without this wait, the missing
    // field would prove nothing, as it is missing before that, too.
    await expect.element(page.getByRole('heading', { name: 'Saved' })).toBeVisible()
    await expect.element(button('Edit')).toBeEnabled()
    expect(field('SPEC.md (Markdown)').elements()).toEqual([])
  })

  // Two steps with different comments: one is written on a selection and sent to
  // `comments:create`, while the one that becomes a change request comes from the list and was
  // there from the start.
  test('is commented on where it is read, and the comment becomes a change request', async () => {
    const comments = [
      commentOf('Which ones?', { anchor: { section: 'who-it-is-for', line: null, quote: null } }),
    ]
    answer({
      'comments:list': () => ok(comments),
      'comments:create': () => ok(comments[0]!),
      'comments:mark-sent': () => ok(comments[0]!),
      'pipeline:stage01-request-changes': () => ok(reviewing),
    })
    await render(<App />)
    const words = page.getByText('Small harbours.')
    await words.click()
    // The selected words become the quote of the new comment, and the heading above them gives the
    // section.
    getSelection()!.selectAllChildren(words.element())
    await button('Comment on “Who it is for”').click()
    await field('Comment').fill('Name them.')
    await userEvent.keyboard('{Control>}{Enter}{/Control}')
    await expect.element(field('Comment')).not.toBeInTheDocument()
    // The version is that of the document on screen, 2.
    expect(callsOf('comments:create')).toEqual([
      [
        'art_SPEC',
        { text: 'Name them.', anchor: { section: 'who-it-is-for', quote: 'Small harbours.' }, version: 2 },
      ],
    ])

    const rail = page.getByRole('complementary', { name: 'Comments on Who it is for' })
    await rail.getByRole('button', { name: 'Send as change request' }).click()
    // The comment is marked as sent only after the request for changes, so once this has happened
    // the request can be checked without waiting.
    await expect.poll(() => callsOf('comments:mark-sent')).toHaveLength(1)
    // The request names v1, the version that the comment itself belongs to, although the document
    // is at v2 by now.
    expect(callsOf('pipeline:stage01-request-changes')).toEqual([
      [
        'prj_tidewatch',
        'Review comment on SPEC.md v1, section “Who it is for” from Jonas Weber:\nWhich ones?',
      ],
    ])
  })

  test('stays where it is read while a newer version of it comes in', async () => {
    // Eighty more paragraphs make the document long enough to scroll, with the observed one, the
    // 41st, well inside it.
    const long = `${DOCUMENT}\n\n${'And another line of it.\n\n'.repeat(80)}`
    answer({ 'pipeline:get-artifact-content': () => ok(long) })
    await render(<App />)
    const line = page.getByText('And another line of it.').nth(40)
    line.element().scrollIntoView({ block: 'center' })
    const before = line.element().getBoundingClientRect().top
    let arrive = () => {}
    // The new text is held back until `arrive` is called, so that the time between the
    // announcement of a version and its arrival can be observed.
    const newer = new Promise<void>(resolve => {
      arrive = resolve
    })
    answer({
      'pipeline:get-artifact-content': () => newer.then(() => ok(long.replace('Small', 'All small'))),
    })
    const asked = callsOf('pipeline:get-artifact-content').length
    push('pipeline:stage01-event', { ...reviewing, spec: artifactOf('SPEC.md', 3) })
    await expect.element(page.getByText('v3 · draft')).toBeVisible()
    // More requests than before the event show that the new text has been asked for and is still
    // on its way. The old one has to stay in place meanwhile.
    await expect.poll(() => callsOf('pipeline:get-artifact-content').length).toBeGreaterThan(asked)
    expect(line.element().getBoundingClientRect().top).toBe(before)
    arrive()
    await expect.element(page.getByText('All small harbours.')).toBeInTheDocument()
    // The changed words stand above the observed line, so a screen that began again from the top
    // would move it.
    expect(line.element().getBoundingClientRect().top).toBe(before)
  })

  // Approving and requesting changes follow the same rule: the open edit is saved first, and if
  // that fails, neither goes out.
  test.each([
    ['approved', 'Save and approve SPEC.md', 'pipeline:stage01-approve'],
    ['given back to the agent', 'Send to the agent', 'pipeline:stage01-request-changes'],
  ] as const)('is %s with what was changed by hand and not saved', async (_, action, channel) => {
    // The state that the save returns carries the mark `v3`. The approval has to send this one,
    // not what the view held before the save.
    const saved = { ...reviewing, spec: artifactOf('SPEC.md', 3), approves: { what: 'SPEC.md', mark: 'v3' } }
    answer({
      'pipeline:stage01-open-editor': () =>
        ok({ file: 'SPEC.md', content: DOCUMENT, version: 2, etag: 'e2' }),
      'pipeline:stage01-edit': () => refused('The disk is full.', 'save_failed'),
      [channel]: () => ok(saved),
    })
    await render(<App />)
    await field('Message to the agent').fill('Shorter, please.')
    await button('Edit').click()
    // The editor is open but nothing has been typed, so the edit doesn’t count as unsaved and the
    // button has its plain name. It becomes “Save and approve SPEC.md” only after the text is
    // changed.
    await button('Approve SPEC.md').click()
    // The message to the agent hasn’t been sent, so an approval asks about it first.
    await expect.element(page.getByRole('dialog')).toHaveTextContent('Shorter, please.')
    await button('Go back').click()
    await field('SPEC.md (Markdown)').fill('# Mine')
    // Approving takes one more click than sending, because of the message that is still unsent.
    const go = async () => {
      await button(action).click()
      if (channel === 'pipeline:stage01-approve') await button('Approve without them').click()
    }
    await go()
    await expect.element(page.getByText('The disk is full.')).toBeVisible()
    // The failed save has ended the action: nothing was approved or sent, and the text is still in
    // the editor.
    expect(callsOf(channel)).toEqual([])
    await expect.element(field('SPEC.md (Markdown)')).toHaveValue('# Mine')

    answer({ 'pipeline:stage01-edit': () => ok(saved) })
    await go()
    await expect.poll(() => callsOf(channel)).toHaveLength(1)
    // The second attempt sends the same text with the etag from opening, since the first one saved
    // nothing.
    expect(callsOf('pipeline:stage01-edit').at(-1)).toEqual(['prj_tidewatch', 'SPEC.md', '# Mine', 'e2'])
    if (channel === 'pipeline:stage01-approve') expect(callsOf(channel)).toEqual([['prj_tidewatch', 'v3']])
    await expect.element(field('SPEC.md (Markdown)')).not.toBeInTheDocument()
  })

  test('is approved, and the next stage opens', async () => {
    answer({
      'pipeline:stage01-approve': () => ok({ ...reviewing, phase: 'approved', stage: stageOf(1, APPROVED) }),
    })
    await render(<App />)
    await button('Approve SPEC.md').click()
    await expect.poll(path).toBe('/pipeline/stage/2')
  })

  // The unsent message can still be read and copied after the approval, but not sent. The field
  // goes away once it has been emptied.
  test('that a colleague approves meanwhile leaves there what the user was writing', async () => {
    await render(<App />)
    await field('Message to the agent').fill('Tighten it.')
    push('pipeline:stage01-event', { ...reviewing, phase: 'approved', stage: stageOf(1, APPROVED) })
    await expect
      .element(page.getByText('Nobody has worked on this. It can go with the next change.'))
      .toBeVisible()
    await expect.element(field('Message to the agent')).toHaveValue('Tighten it.')
    await expect.element(button('Send to the agent')).not.toBeInTheDocument()
    await field('Message to the agent').clear()
    await expect.element(field('Message to the agent')).not.toBeInTheDocument()
  })

  // The buttons stay visible but disabled, while the field for messages isn’t there at all.
  // Accessibility is checked in this state.
  test('is read and commented on, but not changed, by a reviewer', async () => {
    answer({ 'workspace:resolve': asReviewer })
    await render(<App />)
    await expect.element(page.getByText('View and comment')).toBeVisible()
    await expect.element(button('Approve SPEC.md')).toBeDisabled()
    await expect.element(button('Edit')).toBeDisabled()
    await expect.element(page.getByText('Waiting for a builder’s approval')).toBeVisible()
    await expect.element(field('Message to the agent')).not.toBeInTheDocument()
    await expectAccessible()

    // Somebody has made them a builder meanwhile.
    answer({ 'workspace:resolve': () => ok({ status: 'ready', me: me() }) })
    // The event brings no rights with it; the window asks `workspace:resolve` again. The new reply
    // therefore has to be in place before the push.
    push('workspace:role-changed')
    await expect.element(button('Approve SPEC.md')).toBeEnabled()
    await expect.element(page.getByText('View and comment')).not.toBeInTheDocument()
  })
})

// Goes through three states of the same failure: a paused pipeline leads to the pipeline, a `way`
// leads to the integrations, and a reviewer is offered neither that button nor another try.
test('after a failure nobody is offered what they can’t do now', async () => {
  const stage = stageOf(1, { status: 'failed' })
  const failed = view01({ ...answering, stage, error: 'It didn’t work.', failure: 'error' })
  answer({ 'pipeline:stage01-state': () => ok({ ...failed, pipelinePaused: true }) })
  await render(<App />)
  await expect.element(button('Open pipeline')).toBeVisible()
  await expect.element(button('Try again')).not.toBeInTheDocument()
  push('pipeline:stage01-event', { ...failed, way: inIntegrations('claude_code') })
  await expect.element(button('Open Integrations')).toBeVisible()
  answer({ 'workspace:resolve': asReviewer })
  push('workspace:role-changed')
  await expect.element(button('Open Integrations')).not.toBeInTheDocument()
})

// The pattern for the pipeline is closed with `$`, because the test starts on `/pipeline/stage/1`,
// which an open one would match before anything was clicked.
test.each<[string, WayOn, RegExp]>([
  ['Open Integrations', inIntegrations('claude_code'), /^\/integrations/],
  ['Open pipeline', { open: 'pipeline' }, /^\/pipeline$/],
  ['Open Repository providers', { open: 'repositories' }, /^\/settings\/repositories$/],
])('a failed step offers “%s” where that is the way on', async (label, way, there) => {
  const stage = stageOf(1, { status: 'failed' })
  const failed = view01({ ...answering, stage, error: 'It didn’t work.', failure: 'error', way })
  answer({ 'pipeline:stage01-state': () => ok(failed) })
  await render(<App />)
  await button(label).click()
  await expect.poll(path).toMatch(there)
})

// Two kinds of wrong address are told apart: one that doesn’t look like an address disables the
// button, while one that `pipeline:move-project` refuses shows the reason and stays in the field
// for another attempt. Only after the move is accepted does the step go on.
test('a repository that can’t be cloned is corrected where the error stands, and the step goes on', async () => {
  const failed = view01({
    ...answering,
    stage: stageOf(1, { status: 'failed' }),
    error: 'Couldn’t clone acme/tidewtach.',
    failure: 'error',
    way: { open: 'address' },
  })
  answer({
    'pipeline:stage01-state': () => ok(failed),
    'pipeline:stage01-retry': () => ok(thinking),
    'pipeline:move-project': () => refused('Name the repository.', 'validation_failed'),
  })
  await render(<App />)
  await button('Correct the address').click()
  await field('Address').fill('not an address')
  await expect.element(button('Save and try again')).toBeDisabled()
  await field('Address').fill('https://git.example.com/acme/tidewatch')
  await button('Save and try again').click()
  await expect.element(page.getByText('Name the repository.')).toBeVisible()
  answer({ 'pipeline:move-project': () => ok(projectOf(stagesOf([]))) })
  await button('Save and try again').click()
  await expect.element(page.getByText('Claude is thinking…')).toBeVisible()
  // The address was typed once, so the second attempt has to send what the field still held.
  expect(callsOf('pipeline:move-project').at(-1)).toEqual([
    'prj_tidewatch',
    'https://git.example.com/acme/tidewatch',
  ])
})

// The view carries the same reason twice, as `error` and as a note in the conversation, but the
// screen may show it only once.
test('a failed step says why once, and is tried again', async () => {
  const failed = view01({
    ...answering,
    stage: stageOf(1, { status: 'failed' }),
    conversation: conversationOf({ kind: 'note', tone: 'error', text: 'Exit code 1.' }),
    error: 'Exit code 1.',
    failure: 'exit',
  })
  answer({ 'pipeline:stage01-state': () => ok(failed), 'pipeline:stage01-retry': () => ok(thinking) })
  await render(<App />)
  await expect.element(page.getByText('The agent stopped with an error')).toBeVisible()
  expect(page.getByText('Exit code 1.').elements()).toHaveLength(1)

  // An answer that never comes holds nobody up for long.
  answer({ 'pipeline:stage01-retry': () => new Promise(() => {}) })
  // Taken before the spy is set, so that timers of other lengths still run for real.
  const { setTimeout: wait } = window
  let minutePasses = () => {}
  const timers = vi.spyOn(window, 'setTimeout').mockImplementation(((then: () => void, ms?: number) => {
    // Only a timer of exactly 60,000 ms is held back. Its callback is kept, so that the test can
    // let the minute pass at once.
    if (ms !== 60_000) return wait(then, ms)
    minutePasses = then
    return 0
  }) as typeof window.setTimeout)
  onTestFinished(() => timers.mockRestore())
  await button('Try again').click()
  await expect.element(button('Try again')).not.toBeInTheDocument()
  minutePasses()
  // The retry never answered, yet the button is back and can be used again.
  await expect.element(button('Try again')).toBeEnabled()
  answer({ 'pipeline:stage01-retry': () => ok(thinking) })
  await button('Try again').click()
  await expect.element(page.getByText('Claude is thinking…')).toBeVisible()
})

test('the SPEC of an earlier iteration takes up what the backlog has for this one', async () => {
  // An item with a target iteration counts as scheduled, and one without as open.
  const item = (title: string, targetIteration: number | null) => ({
    id: title,
    kind: 'incident' as const,
    title,
    description: 'Twice in May.',
    status: targetIteration ? ('scheduled' as const) : ('open' as const),
    targetIteration,
    source: { type: 'manual' as const, id: null },
    createdIteration: 2,
  })
  const stage = stageOf(1, { ...APPROVED, carried: { fromIteration: 1 } })
  answer({
    'pipeline:get-project': () => ok(projectOf(stagesOf([]), { iteration: 3 })),
    'pipeline:stage01-state': () => ok({ ...reviewing, stage, phase: 'approved' }),
    'pipeline:stage01-request-changes': () => ok(thinking),
    'pipeline:list-backlog': () => ok([item('Later', null)]),
  })
  await render(<App />)
  await button('Regenerate with the backlog').click()
  // The only item has no iteration, so there is nothing to include and no request is made. The
  // final check would find such a request, as it expects exactly one.
  await expect.element(page.getByText(/Nothing in the backlog is scheduled for iteration 3/)).toBeVisible()

  // The second click has to read the backlog again to find the new item. “Later” is still in the
  // list, but must not appear in the request.
  answer({ 'pipeline:list-backlog': () => ok([item('Later', null), item('Alarms get lost', 3)]) })
  await button('Regenerate with the backlog').click()
  await expect
    .poll(() => callsOf('pipeline:stage01-request-changes'))
    .toEqual([
      [
        'prj_tidewatch',
        'Include the backlog items scheduled for iteration 3:\n- Alarms get lost (incident): Twice in May.',
      ],
    ])
})

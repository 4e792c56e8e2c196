/*
 * Runs the whole app in a browser against a faked bridge to check how a stage's screen behaves
 * when its view goes stale, is only remembered, or changes during an action. Each test sets the
 * bridge's answers by channel, renders the app at a stage's route, acts through roles and visible
 * text, and then checks the screen, the route and the recorded calls. Answers can be replaced
 * midway, held back with a promise, or joined by pushed events, which is how races are played
 * through in a fixed order. The order of these steps within a test therefore carries its meaning.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Result } from '../../../main/core/result'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import type { Stage01View } from '../../../main/stages/definition/premise/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { memberOf } from '../../settings/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { APPROVED, ago, artifactOf, featureOf, runOf, stageOf, view01, view02 } from '../for-tests'

/**
 * The exact match matters: by default a name also matches as a part and in any case, so “Continue
 * here” would find “Stop it and continue here” as well. The locator looks the button up anew at
 * each use, so it can be asked for before the button exists or after it has been replaced.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const login = featureOf('Login')
const run = runOf(2, { status: 'needs_review' })
const listed = view02({
  phase: 'review',
  stage: stageOf(2, { status: 'needs_review' }),
  run,
  runs: [run],
  features: [login, featureOf('Mail')],
  product: artifactOf('PRODUCT.md', 1),
})
/**
 * The mark stands for the state of the list that an approval refers to. Tests find it again as the
 * second argument of the approve call, so “list-2” there means that this view was approved and not
 * a later one.
 */
const decided = { ...listed, approves: { what: 'The feature list', mark: 'list-2' } }

/** An answer that the test gives when it wants to. */
function later<T>() {
  // The executor of a promise runs at once, so the real resolver has replaced this empty function
  // before it is returned. A promise settles only once: giving a second answer changes nothing,
  // which a test below relies on.
  let give: (value: T) => void = () => {}
  const promise = new Promise<T>(resolve => {
    give = resolve
  })
  return { promise, give }
}

// These are the answers for an undisturbed visit to stage 02. Tests replace single channels with
// answer() and leave the others as they are here.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/2', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(['done', 'needs_review']))),
    'pipeline:stage02-state': () => ok(listed),
    'comments:list': () => ok([]),
    'workspace:members': () => ok([]),
  }),
)

test('whoever comes back to the window sees what others have done meanwhile', async () => {
  await render(<App />)
  await expect.element(page.getByText('Mail')).toBeVisible()
  // The answer changes before the event, because the event sets off the new request. Nothing is
  // pushed to the screen, so the feature can only vanish if focus alone makes it ask again.
  answer({ 'pipeline:stage02-state': () => ok({ ...listed, features: [login] }) })
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByText('Mail')).not.toBeInTheDocument()
})

test('whoever comes too late with an action sees what the stage is by now', async () => {
  await render(<App />)
  await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
  const approved = view02({ ...listed, phase: 'approved', stage: stageOf(2, APPROVED) })
  answer({
    'pipeline:stage02-decide': () => {
      // The state changes only inside the refused call. Were it changed earlier, a reload could
      // show the approved stage before the checkbox is clicked, and there would be no action that
      // comes too late.
      answer({ 'pipeline:stage02-state': () => ok(approved) })
      return refused('The list can’t be changed at this point.', 'invalid_state')
    },
  })
  await page.getByRole('checkbox', { name: 'Move Login to the backlog' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('can’t be changed at this point')
  await expect.element(button('Approve PRODUCT.md')).not.toBeInTheDocument()
})

test('what was known last time can be read, and nothing be done with it before the real view is there', async () => {
  // This first visit is what leaves a remembered view behind. Without it the second one would have
  // nothing to show while its answer is held back.
  const first = await render(<App />)
  await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
  await first.unmount()

  const answered = later<Result<Stage02View>>()
  answer({ 'pipeline:stage02-state': () => answered.promise })
  // The route asks for an automatic start as well, so the remembered view is tested under the
  // condition that would most readily act on it.
  await router.navigate('/pipeline/stage/2', { state: AUTO_START })
  const second = await render(<App />)
  await expect.element(page.getByText('Login')).toBeVisible()
  await expect.element(button('Approve PRODUCT.md')).toBeDisabled()
  await expect.element(page.getByRole('checkbox', { name: 'Move Login to the backlog' })).toBeDisabled()
  // A failed request doesn't turn the remembered view into a real one: it stays readable next to
  // the error, and its buttons stay disabled until “Try again” has brought an answer.
  answered.give(refused('Couldn’t reach the Pipeline API.', 'network_error'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t reach the Pipeline API.')
  await expect.element(button('Approve PRODUCT.md')).toBeDisabled()

  answer({ 'pipeline:stage02-state': () => ok(listed) })
  await button('Try again').click()
  await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
  await second.unmount()
})

test('what can’t be shown of the time before is in nobody’s way', async () => {
  // The key is found by its ending, so whatever stands before that may change. It has to be called
  // after a visit has stored something, or there is no key to find.
  const kept = () => Object.keys(localStorage).find(name => name.endsWith('.stage02:prj_tidewatch'))!
  const open = async () => {
    const window = await render(<App />)
    await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
    await window.unmount()
  }
  await open()
  // Leaves out the features, which the screen needs in order to draw the list.
  const { features: _, ...older } = listed
  // This entry has nothing but a time and the data, so it lacks whatever else the current code
  // writes beside them. It must be passed over without the screen failing.
  localStorage.setItem(kept(), JSON.stringify({ at: 1, data: older }))
  await open()

  // A view that this very version has kept fails once, and React tells of it.
  const told = vi.spyOn(console, 'error').mockReturnValue()
  // Only the data is replaced here, and the other fields are kept from the entry that the visit
  // just before has written. The entry thus passes for a current one, and the broken view reaches
  // the screen.
  localStorage.setItem(kept(), JSON.stringify({ ...JSON.parse(localStorage.getItem(kept())!), data: older }))
  const failing = await render(<App />)
  await expect.element(page.getByText('This screen ran into a problem')).toBeVisible()
  await failing.unmount()
  told.mockRestore()
  // The failure must not repeat itself: the next visit has to work although nothing in the test
  // has removed the broken entry.
  await open()
})

test('an approval is of what is seen: edits come first, and whatever is newer is shown before', async () => {
  const edit = later<Result<Stage02View>>()
  answer({
    'pipeline:stage02-decide': () => edit.promise,
    'pipeline:stage02-approve': () => refused('The feature list changed. Look at it, then approve.'),
  })
  await render(<App />)
  await page.getByRole('checkbox', { name: 'Move Login to the backlog' }).click()
  await button('Approve PRODUCT.md').click()
  // Waits until the edit is under way, so that the missing approve call below shows that the
  // approval is held back behind it.
  await expect.poll(() => callsOf('pipeline:stage02-decide')).toHaveLength(1)
  expect(callsOf('pipeline:stage02-approve')).toEqual([])
  // Somebody else has added one at the same time.
  const newer = { ...decided, features: [...listed.features, featureOf('Rota')] }
  // Has to be in place before the edit is answered: the approval follows that answer, is refused,
  // and the reload after it must find the newer list.
  answer({ 'pipeline:stage02-state': () => ok({ ...newer, approves: { what: '', mark: 'list-3' } }) })
  edit.give(ok(decided))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Look at it, then approve.')
  await expect.element(page.getByText('Rota')).toBeVisible()
  // The edit's answer carried “list-2”, and that was on screen when the approval went out. Sending
  // “list-3” would have approved a feature that the user hadn't seen yet.
  expect(callsOf('pipeline:stage02-approve')).toEqual([['prj_tidewatch', 'list-2']])
  expect(router.state.location.pathname).toBe('/pipeline/stage/2')

  answer({
    'pipeline:stage02-approve': () => ok({ ...newer, phase: 'approved', stage: stageOf(2, APPROVED) }),
  })
  // Now the added feature has been shown, so the same button sends “list-3”, and the approved view
  // leads on to stage 03.
  await button('Approve PRODUCT.md').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/3')
  expect(callsOf('pipeline:stage02-approve').at(-1)).toEqual(['prj_tidewatch', 'list-3'])
})

test('an approval that passes over a colleague’s objection asks before, and is of what was there at the click', async () => {
  const objection = { id: 'cmt_1', author: 'Ben', text: 'Please don’t approve yet.', fileName: 'PRODUCT.md' }
  answer({
    'pipeline:stage02-state': () => ok(decided),
    'comments:open': () => ok([objection]),
    'pipeline:stage02-approve': () => refused('The feature list changed. Look at it, then approve.'),
  })
  await render(<App />)
  await button('Approve PRODUCT.md').click()
  const question = page.getByRole('dialog')
  await expect.element(question).toHaveTextContent('Ben on PRODUCT.md: “Please don’t approve yet.”')
  await expectAccessible()
  await button('Go back').click()
  expect(callsOf('pipeline:stage02-approve')).toEqual([])

  await button('Approve PRODUCT.md').click()
  await expect.element(question).toBeVisible()
  // The list changes while the question is open. The mark was taken at the click, so the answer to
  // the question still sends “list-2”, and the other side can refuse it as outdated.
  push('pipeline:stage02-event', {
    ...decided,
    features: [...decided.features, featureOf('Rota')],
    approves: { what: '', mark: 'list-3' },
  })
  // Makes sure that the newer view has arrived before the question is answered. Otherwise “list-2”
  // would be sent simply because nothing newer was known.
  await expect.element(page.getByText('Rota')).toBeInTheDocument()
  await button('Approve anyway').click()
  await expect.poll(() => callsOf('pipeline:stage02-approve')).toEqual([['prj_tidewatch', 'list-2']])
})

test('whoever comes back during an approval sees it go on, and is led on by it', async () => {
  const approval = later<Result<Stage02View>>()
  answer({ 'pipeline:stage02-approve': () => approval.promise })
  await render(<App />)
  await button('Approve PRODUCT.md').click()
  await router.navigate('/projects')
  await expect.element(button('Approve PRODUCT.md')).not.toBeInTheDocument()
  await router.navigate('/pipeline/stage/2')
  // The pending approval outlives the screen that began it: after leaving and returning, the
  // button is still busy and edits are still locked.
  await expect.element(button('Approve PRODUCT.md')).toHaveAttribute('aria-busy', 'true')
  await expect.element(page.getByRole('checkbox', { name: 'Move Login to the backlog' })).toBeDisabled()
  // The state channel goes on answering with the list in review, so only the answer to the
  // approval itself can lead to stage 03.
  approval.give(ok({ ...listed, phase: 'approved', stage: stageOf(2, APPROVED) }))
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/3')
})

test.each(['before', 'after'])(
  'whoever left during an approval is told that it was refused %s they came back',
  async when => {
    const approval = later<Result<Stage02View>>()
    answer({ 'pipeline:stage02-approve': () => approval.promise })
    await render(<App />)
    await button('Approve PRODUCT.md').click()
    // The approval must have been sent before the screen is left, or leaving could prevent the
    // call that this test is about.
    await expect.poll(() => callsOf('pipeline:stage02-approve')).toHaveLength(1)
    await router.navigate('/projects')
    await expect.element(button('Approve PRODUCT.md')).not.toBeInTheDocument()
    const refuse = () => approval.give(refused('Only an admin can approve this stage.', 'forbidden'))
    if (when === 'before') refuse()
    await router.navigate('/pipeline/stage/2')
    await expect.element(button('Approve PRODUCT.md')).toBeVisible()
    // In the “before” case the promise has been settled already and this call does nothing. In the
    // “after” case it is the first answer, and it reaches a screen that was opened after the
    // approval began.
    refuse()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Only an admin can approve this stage.')
    await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
    await router.navigate('/projects')
    await expect.element(button('Approve PRODUCT.md')).not.toBeInTheDocument()
    await router.navigate('/pipeline/stage/2')
    // Waiting for the enabled button first shows that the screen is back. Only then does the
    // absence of the alert mean that the refusal is told once and not at every visit.
    await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  },
)

test('an edit that is refused stops the approval that waits for it', async () => {
  const edit = later<Result<Stage02View>>()
  answer({ 'pipeline:stage02-decide': () => edit.promise })
  await render(<App />)
  await page.getByRole('checkbox', { name: 'Move Login to the backlog' }).click()
  await button('Approve PRODUCT.md').click()
  edit.give(refused('That feature isn’t in the list anymore.', 'not_found'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('isn’t in the list anymore')
  await expect.element(button('Approve PRODUCT.md')).toBeEnabled()
  expect(callsOf('pipeline:stage02-approve')).toEqual([])
})

test('a stage that another computer works on is left to it, or continued here', async () => {
  // Twelve minutes are 720,000 ms, far beyond the 60,000 after which a computer counts as silent.
  // “Continue here” therefore takes over without asking first.
  const drive = { number: 1, device: 'other', memberId: 'mbr_ben12345', quietMs: 12 * 60_000 }
  const driven = runOf(1, { status: 'running', drive })
  const answering = view01({ run: driven, runs: [driven], phase: 'answering' })
  const away = view01({
    run: driven,
    runs: [driven],
    elsewhere: drive,
    stage: stageOf(1, { status: 'running' }),
  })
  answer({
    'pipeline:stage01-state': () => ok(away),
    'pipeline:take-over': () => refused('Run #1 isn’t under way.'),
  })
  // The automatic start is asked for, yet the stage is at work elsewhere: the start call must not
  // be made, which is checked further down.
  await router.navigate('/pipeline/stage/1', { state: AUTO_START })
  await render(<App />)
  await expect.element(page.getByText('Run #1 is running somewhere else')).toBeVisible()
  await expect.element(page.getByText(/Last sign: 12 min ago/)).toBeVisible()
  await expect.element(button('Start stage 01')).not.toBeInTheDocument()
  await expectAccessible()
  await button('Continue here').click()
  await expect.element(page.getByText('Run #1 isn’t under way.')).toBeVisible()

  const goesOn = later<Result<Stage01View>>()
  const free = { ...away, elsewhere: null }
  answer({
    'pipeline:take-over'() {
      // The state is freed only within the takeover. “Continue here” reloads first and gives up if
      // nobody works elsewhere, so an earlier change would keep the takeover from being called.
      // The reload after it then finds the run free and waiting for nobody, and the retry follows.
      answer({ 'pipeline:stage01-state': () => ok(free) })
      return ok(driven)
    },
    'pipeline:stage01-retry': () => goesOn.promise,
  })
  await button('Continue here').click()
  await expect.poll(() => callsOf('pipeline:stage01-retry')).toHaveLength(1)
  // Nobody works on it for a moment, which is no interruption.
  push('pipeline:stage01-event', free)
  await expect.element(page.getByText(/^Getting everything ready here/)).toBeVisible()
  expect(page.getByText('Interrupted').elements()).toEqual([])
  // Until this answer the notice stays in its busy state, even though the pushed view no longer
  // names another computer.
  goesOn.give(ok({ ...free, working: { since: ago(0), activity: 'On it…' } }))
  await expect.element(page.getByText('On it…')).toBeVisible()
  expect(callsOf('pipeline:take-over').at(-1)).toEqual(['run_1'])
  expect(callsOf('pipeline:stage01-start')).toEqual([])

  // The other computer had only opened the stage: it waits for a person, as it did before.
  push('pipeline:stage01-event', away)
  // Counts the reads of one click: the first, before the takeover, still finds the other computer
  // at work, and later ones find a stage that waits for answers. Since a person is waited for, no
  // second retry may follow.
  let asked = 0
  const waiting = { ...answering, waits: 'Your answers' }
  answer({
    'pipeline:take-over': () => ok(driven),
    'pipeline:stage01-state': () => ok(asked++ ? waiting : away),
  })
  await button('Continue here').click()
  await expect.element(page.getByText('Answer, then review')).toBeVisible()
  await expect.element(button('Continue here')).not.toBeInTheDocument()
  expect(callsOf('pipeline:stage01-retry')).toHaveLength(1)

  // The run was over when the user wanted to go on: there is nothing to take.
  push('pipeline:stage01-event', away)
  answer({ 'pipeline:stage01-state': () => ok(view01()) })
  await button('Continue here').click()
  await expect.element(button('Start stage 01')).toBeVisible()
  // One takeover was refused and two were granted. The last click adds none, because its first
  // reload finds no run.
  expect(callsOf('pipeline:take-over')).toHaveLength(3)
})

test('a colleague’s live agent is only stopped on purpose, and they are told', async () => {
  // Two seconds of quiet are within the 60,000 ms limit, so this computer counts as alive and the
  // user is asked before it is stopped.
  const drive = { number: 1, device: 'other', memberId: 'mbr_ben12345', quietMs: 2000 }
  const driven = runOf(1, { status: 'running', drive })
  const away = view01({
    run: driven,
    runs: [driven],
    elsewhere: drive,
    stage: stageOf(1, { status: 'running' }),
  })
  answer({
    'pipeline:stage01-state': () => ok(away),
    'pipeline:take-over': () => refused('Run #1 isn’t under way.'),
    'workspace:members': () => ok([memberOf('mbr_ben12345', 'Ben'), memberOf('mbr_mia12345', 'Mia')]),
  })
  await router.navigate('/pipeline/stage/1')
  await render(<App />)
  await button('Continue here').click()
  const question = page.getByRole('alertdialog')
  await expect.element(question).toHaveTextContent('The agent there stops in the middle of its work.')
  await expectAccessible()
  await question.getByRole('button', { name: 'Cancel' }).click()
  expect(callsOf('pipeline:take-over')).toEqual([])
  await button('Continue here').click()
  // Whoever took it over meanwhile isn't stopped unseen.
  answer({
    'pipeline:stage01-state': () =>
      ok({ ...away, elsewhere: { ...drive, number: 2, memberId: 'mbr_mia12345' } }),
  })
  // The user confirmed the claim “run_1:1”, but the reload now finds “run_1:2”. The two differ and
  // the new computer is alive, so the question is put again with the other colleague's name and
  // nothing is taken over.
  await button('Stop it and continue here').click()
  await expect.element(question).toHaveTextContent('Stop the work on Mia’s computer?')
  expect(callsOf('pipeline:take-over')).toEqual([])
  // This time the confirmed claim and the reloaded one are both “run_1:2”, so the single takeover
  // call goes out.
  await button('Stop it and continue here').click()
  await expect.element(page.getByText('Run #1 isn’t under way.')).toBeVisible()
  expect(callsOf('pipeline:take-over')).toEqual([['run_1']])

  const takenOver = { run: 'run_1', by: 'mbr_ben12345', at: ago(0) }
  // While another computer is at work, its notice wins over the one about the earlier takeover,
  // and the error of the last attempt stays in it.
  push('pipeline:stage01-event', { ...away, takenOver })
  await expect.element(page.getByText('Run #1 isn’t under way.')).toBeVisible()
  // Without a computer at work only the takeover is left to tell of. That notice can be dismissed,
  // and it is remembered as closed by the time of the takeover.
  push('pipeline:stage01-event', { ...away, takenOver, elsewhere: null })
  await expect.element(page.getByText('Ben continued it on another computer')).toBeVisible()
  await button('Dismiss').click()
  await expect.element(page.getByText('went on somewhere else')).not.toBeInTheDocument()
})

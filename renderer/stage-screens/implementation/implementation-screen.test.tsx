/*
 * Runs the whole app in a browser, with a fake bridge in place of the main process, and checks the
 * screen of stage 06 as a user meets it. Before each test the project opens on that stage with a
 * build under way; a test then replaces single answers, renders the app and acts through roles and
 * labels. Answers set before rendering decide the first view, while `push` sends a newer state
 * into the open screen. What the user asked for is read from the calls that the bridge has
 * recorded, and refusals are played by answering with an error.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { StageGitState } from '../../../main/git'
import type { Stage06View } from '../../../main/stages/build/phases/records'
import type { FindingView } from '../../../main/stages/checks/records'
import type { PhaseDeploy } from '../../../main/stages/test-deploy/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { checkOf, findingOf, outputOf, view07 } from '../checks/for-tests'
import { preview, unset } from '../test-deploy/for-tests'
import {
  allMerged,
  approved,
  asking,
  blocked,
  building,
  failed,
  notStarted,
  review,
  view06,
} from './for-tests'
import { detailOf } from './tasks/detail'

// `spy: true` keeps the real module at work and merely records its calls, so that one test can
// count which tasks are drawn again.
vi.mock('./tasks/detail', { spy: true })

/**
 * With a string, `exact` asks for the whole name: `button('Retry')` doesn't find a longer name
 * that contains the word. Patterns match as they are written.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const tab = (name: RegExp) => page.getByRole('tab', { name })
/**
 * Changes what the next read of the state gets. A screen that is already open learns of a new
 * state through `push` or through the answer to an action.
 */
const shows = (state: Stage06View) => answer({ 'pipeline:stage06-state': () => ok(state) })

// The log answers with the phase and task it was asked for, so the text on the screen proves which
// log was read. Tests and inner `beforeEach` blocks override these answers by channel.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/6', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(['done', 'done', 'done', 'done', 'done']))),
    'pipeline:stage06-state': () => ok(building),
    'pipeline:stage06-task-log': (_, phase, task) => ok([{ kind: 'text', text: `Said on ${phase}/${task}` }]),
  }),
)

test('the build is started, also by whoever comes from the pipeline for it', async () => {
  shows(notStarted)
  answer({ 'pipeline:stage06-start': () => ok(building) })
  // The navigation state stands in for the click: no button is pressed in this test, and yet the
  // build has to start.
  await router.navigate('/pipeline/stage/6', { state: AUTO_START })
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'VASK-24 · Confirm an alarm' })).toBeVisible()
  // Exactly one call: an effect that ran again on a later render would start the build twice.
  expect(callsOf('pipeline:stage06-start')).toHaveLength(1)
})

describe('a phase at work', () => {
  test('is followed, until another task or phase is picked', async () => {
    await render(<App />)
    await expect.element(page.getByText('✓ 6 tests passed')).toBeVisible()
    // As long as the screen follows the work, the output comes without a request for a task's log.
    // Picking a task below is what asks for one.
    expect(callsOf('pipeline:stage06-task-log')).toEqual([])

    await button('Read the gauges every minute').click()
    // "2/021" is phase 2 and task 021, the arguments that the log was asked with.
    await expect.element(page.getByText('Said on 2/021')).toBeVisible()
    await tab(/^Done Phase 1/).click()
    await expect.element(page.getByText('Said on 1/010')).toBeVisible()
    await expect.element(page.getByText(/^Viewing Phase 1 · Tide table · merged/)).toBeVisible()
    // The arrow key moves focus to the next tab and selects it. That is the phase at work, so the
    // screen follows it again and the line "Viewing Phase 1" goes.
    await userEvent.keyboard('{ArrowRight}')
    await expect.element(tab(/Phase 2/)).toHaveFocus()
    await expect.element(page.getByText('✓ 6 tests passed')).toBeVisible()
    await expect.element(page.getByText(/^Viewing/)).not.toBeInTheDocument()
    await expectAccessible()
  })

  test('is paused after the task, and stops for a review after each when that is wanted', async () => {
    // Pausing answers with a state in which the agent still works and `pausing` is set. The
    // options are sent back as they came, so the switch turns only if the screen sent the right
    // ones.
    answer({
      'pipeline:stage06-pause': () => ok({ ...building, pausing: true }),
      'pipeline:stage06-set-options': (_, options) => ok({ ...building, options }),
    })
    await render(<App />)
    await page.getByText('Stop after each task').click()
    await expect.element(page.getByRole('switch', { name: 'Stop after each task' })).toBeChecked()
    await button('Pause after this task').click()
    // The pause waits for the end of the task, so there has to be another button for whoever can't
    // wait.
    await expect.element(button('Stop now')).toBeVisible()
  })

  test('draws only the lines again that have changed', async () => {
    await render(<App />)
    await expect.element(page.getByText('1 file so far')).toBeVisible()
    // Forgets the calls of the first drawing; what is counted below comes from the push alone.
    vi.mocked(detailOf).mockClear()
    // The clone gives every task a new identity, while just one differs in content. A list that
    // compared tasks by reference would draw them all again and fail here.
    const next = structuredClone(building)
    next.phases[1]!.tasks[3]!.files.push('src/alarm/undo.ts')
    next.phases[1]!.tasks[3]!.outside = ['/tmp/alarm.log']
    push('pipeline:stage06-event', next)
    await expect.element(page.getByText('2 files so far')).toBeVisible()
    await expect.element(page.getByText('Written outside the checkout: /tmp/alarm.log')).toBeVisible()
    // One call in all, for the fourth task of the second phase, which is VASK-24. Both changes to
    // it arrive in one push and cost one drawing.
    expect(vi.mocked(detailOf).mock.calls.map(([task]) => task.vaskId)).toEqual(['024'])
  })
})

/**
 * Three states for the tests below. `idle` is a build under way on which nobody works here;
 * `returned` is an approved stage that stage 07 has sent back, with the first of three attempts
 * and two tasks to fix.
 */
const elsewhere = { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 }
const idle = { ...building, working: null }
const returned: Stage06View = {
  ...approved,
  phase: 'returned',
  loopReturn: { from: 7, attempt: 1, maxAttempts: 3, reasons: [], fixTasks: 2 },
}

// Each row has a situation, its state and the texts of the enabled primary buttons in `main`. The
// comparison is exact: a second primary button fails the row just as a missing one does, and `[]`
// stands for situations in which no button may lead on.
test.each<[string, Stage06View, string[]]>([
  ['the plan isn’t approved', view06({ phase: 'locked' }), ['Open stage 05']],
  ['nothing has begun', notStarted, ['Start implementation']],
  [
    'the repository is gone',
    { ...notStarted, error: 'Gone.', missingRepository: 'a/b' },
    ['Create a/b on GitHub'],
  ],
  ['the agent asks', asking, []],
  [
    'a task waits for a review',
    { ...idle, waiting: { phase: 2, task: '023', reason: 'review' } },
    ['Continue to VASK-24'],
  ],
  ['a task has failed', failed, ['Retry']],
  ['it was paused', idle, ['Resume']],
  ['another computer works', { ...idle, elsewhere }, []],
  ['a phase is done', review, ['Approve phase 2']],
  ['every phase is merged', allMerged, ['Approve stage 06']],
  ['the stage is approved', approved, ['Continue to stage 07']],
  ['a later stage has found something', returned, ['Fix the findings']],
  ['the fixes have failed', { ...returned, error: 'It broke.' }, ['Retry']],
])('one thing leads on when %s', async (_, state, ways) => {
  shows(state)
  await render(<App />)
  // The query below reads the page once and doesn't retry, so the screen must have been drawn
  // before it. Without this wait, the rows with `[]` would pass on an empty page.
  await expect.element(page.getByRole('heading', { name: 'Implementation' })).toBeVisible()
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  expect([...primary].map(({ textContent }) => textContent)).toEqual(ways)
})

// Both rows have `working: null` and the same tasks; `elsewhere` alone decides whether the
// unfinished task counts as interrupted or as going on.
test.each([
  ['interrupted', idle],
  ['in progress', { ...idle, elsewhere }],
])('beside a task on which nobody works here stands that it is %s', async (time, state) => {
  shows(state)
  await render(<App />)
  await expect.element(page.getByText(time, { exact: true })).toBeVisible()
})

test('whoever is asked finds the question, and no other way on', async () => {
  shows(asking)
  await render(<App />)
  await expect.element(page.getByText('Your turn')).toBeVisible()
  // The button stays in sight but is disabled, and its title names what has to happen first.
  // "Resume" is missing altogether, since the answer itself sets the agent going.
  await expect.element(button('Approve phase 2')).toBeDisabled()
  await expect.element(button('Approve phase 2')).toHaveAttribute('title', 'Answer VASK-24’s question first')
  expect(button('Resume').elements()).toEqual([])
})

test('a task that failed is tried again, or left out after a question', async () => {
  shows(failed)
  // The first attempt is refused, to see that the dialog stays open and shows the reason inside.
  answer({ 'pipeline:stage06-skip': () => refused('Couldn’t stash: disk full', 'git_failed') })
  await render(<App />)
  await button('Skip task').click()
  const dialog = page.getByRole('alertdialog', { name: 'Skip VASK-24?' })
  // Focus begins on "Cancel", so that pressing Enter at once doesn't skip the task.
  await expect.element(dialog.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await dialog.getByRole('button', { name: 'Skip task' }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Couldn’t stash: disk full')
  // Project, phase and task, sent once: the first "Skip task" merely opened the dialog.
  expect(callsOf('pipeline:stage06-skip')).toEqual([['prj_tidewatch', 2, '024']])
  await userEvent.keyboard('{Escape}')

  // Retrying answers with the running build, and the notice of the failure has to go with the old
  // state.
  answer({ 'pipeline:stage06-retry': () => ok(building) })
  await button('Retry').click()
  await expect.element(page.getByText('The task failed')).not.toBeInTheDocument()
})

describe('a phase in review', () => {
  // Runs after the outer `beforeEach` and so replaces its running build. Refreshing the checks
  // answers with the same review, which keeps a refresh from changing anything by itself.
  beforeEach(() => {
    shows(review)
    answer({ 'pipeline:stage06-refresh-checks': () => ok(review) })
  })

  test('is approved as it is seen, with a note', async () => {
    // Refused at first: the note and the switch are checked through the call, while the dialog
    // stays open for the second half of the test.
    answer({ 'pipeline:stage06-approve-phase': () => refused('PR #18 conflicts with main.', 'pr_blocked') })
    await render(<App />)
    await button('Approve phase 2').click()
    const dialog = page.getByRole('dialog', { name: 'Approve Phase 2 · Storm alarm' })
    await expect.element(dialog).toHaveTextContent('5 tasks done · 5 commits')
    await expect.element(page.getByRole('textbox', { name: 'Note (optional)' })).toHaveFocus()
    // Typed without a click, as the field already has focus. The spaces at both ends are there to
    // be trimmed: the call below carries "Well done."
    await userEvent.keyboard(' Well done. ')
    // The switch starts out on; this click turns it off, which is the `continueNext: false` in the
    // call.
    await dialog.getByRole('switch').click()
    await expectAccessible()
    await button('Merge and approve').click()
    await expect.element(dialog.getByRole('alert')).toHaveTextContent('PR #18 conflicts with main.')
    expect(callsOf('pipeline:stage06-approve-phase')).toEqual([
      ['prj_tidewatch', { phase: 2, note: 'Well done.', continueNext: false }, 'phs_2:d94e7b1'],
    ])

    const changed = 'changed while this was open'
    // Makes sure that the notice isn't there from the start; otherwise finding it after the push
    // would prove nothing.
    expect(dialog.getByText(changed).query()).toBeNull()
    // A new `mark` alone tells the open dialog that the phase isn't what the user has looked at
    // any more. Merging is blocked then, so that nobody approves work unseen.
    const newer = { ...review, approves: { ...review.approves!, mark: 'another commit' } }
    // The refresh has to give the newer state as well, or a later one would bring back the old
    // mark.
    answer({ 'pipeline:stage06-refresh-checks': () => ok(newer) })
    push('pipeline:stage06-event', newer)
    await expect.element(dialog.getByText(changed)).toBeVisible()
    await expect.element(button('Merge and approve')).toBeDisabled()

    // Opening the dialog again takes the new mark as seen, and the approval goes through.
    await button('Cancel').click()
    await button('Approve phase 2').click()
    answer({ 'pipeline:stage06-approve-phase': () => ok(approved) })
    await button('Merge and approve').click()
    await expect.element(dialog).not.toBeInTheDocument()
    await expect.element(button('Continue to stage 07')).toBeVisible()
  })

  test('is only merged here where the repository has no remote', async () => {
    // No phase has a pull request here, and the git state says that the repository is on this
    // computer only. The cast is needed because that one field is all the test supplies.
    shows({ ...review, phases: review.phases.map(phase => ({ ...phase, pullRequest: null })) })
    answer({ 'pipeline:stage-git': () => ok({ isOnlyHere: true } as StageGitState) })
    await render(<App />)
    await button('Approve phase 2').click()
    await expect
      .element(page.getByRole('dialog'))
      .toHaveTextContent(/Merges \S+ into main on this computer(, then approves the stage)?\./)
  })

  test('waits for its checks where they have to be green', async () => {
    // Three pushes try the rule in turn: checks still running, checks that couldn't be read, and
    // the original ones. The first two block the merge while `requireGreenChecks` is on.
    const pending = { state: 'pending', summary: '1 of 3 checks passed, the rest still running' } as const
    const strict = structuredClone(review)
    strict.settings.requireGreenChecks = true
    strict.phases[1]!.checks = { ...pending, checkedAt: '' }
    shows(strict)
    answer({ 'pipeline:stage06-refresh-checks': () => ok(strict) })
    await render(<App />)
    await button('Approve phase 2').click()
    await expect.element(button('Merge and approve')).toBeDisabled()
    const unread = structuredClone(strict)
    // `none` together with `unread` differs from a repository without checks: nobody knows the
    // result, so the merge stays blocked and the user is told which setting to turn off.
    unread.phases[1]!.checks = { state: 'none', summary: 'Unread', unread: true, checkedAt: '' }
    push('pipeline:stage06-event', unread)
    await expect.element(page.getByText('turn off “Require green checks”')).toBeVisible()
    await expect.element(button('Merge and approve')).toBeDisabled()
    // The setting stays on and the checks are those of `review` again. The button being enabled
    // now shows that the checks blocked it, not the setting as such.
    push('pipeline:stage06-event', { ...review, settings: strict.settings })
    await expect.element(button('Merge and approve')).toBeEnabled()
  })
})

test('what holds up a pull request is told once, and never over the user’s typing', async () => {
  shows(blocked)
  await render(<App />)
  // Nothing is clicked before this: a report with problems opens its dialog by itself.
  const dialog = page.getByRole('dialog', { name: 'Pull request report' })
  await expect.element(dialog).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // The same report again, as a fresh copy. With an unchanged signature it is no news, and the way
  // to it is the button in `main`.
  push('pipeline:stage06-event', structuredClone(blocked))
  const leads = document.querySelectorAll('main [data-variant="primary"]:enabled')
  // `textContent` joins nested elements without a space, so the label "PR #18 report" and the 1
  // after it read as one word.
  expect([...leads].map(({ textContent }) => textContent)).toEqual(['PR #18 report1'])

  // Filling the field leaves focus in it, which is the typing that the dialog must not interrupt.
  await page.getByLabelText('Message to the agent').fill('Look at the tests')
  // Another signature makes this a new report, which would open at once if the user weren't
  // typing. The line on the page tells of it meanwhile.
  const report = { ...blocked.report!, problems: ['Behind main'], signature: 'another' }
  push('pipeline:stage06-event', { ...blocked, report })
  await expect.element(page.getByText('PR #18 can’t be merged yet: Behind main.')).toBeVisible()
  await expect.element(dialog).not.toBeInTheDocument()
  ;(document.activeElement as HTMLElement).blur()
  // The report was held back, not dropped: it opens as soon as focus has left the field.
  await expect.element(dialog).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await button('Approve phase 2').click()
  // `dialog` is still the report: while problems stand, "Approve phase 2" leads to them and not to
  // the approval.
  await expect.element(dialog).toBeVisible()
})

test('the last approval is that of the stage', async () => {
  shows(allMerged)
  // The approval of the stage goes through the same channel as that of a phase; the answer is a
  // state with the stage approved.
  answer({ 'pipeline:stage06-approve-phase': () => ok(approved) })
  await render(<App />)
  await button('Approve stage 06').click()
  // The switch for going on with the next phase has no place here, as no phase is left.
  expect(page.getByRole('switch').elements()).toEqual([])
  await button('Approve stage').click()
  await expect.element(page.getByText('Stage 06 approved')).toBeVisible()
})

test('work on another computer can be continued here, and nothing else be started', async () => {
  shows({ ...idle, elsewhere })
  await render(<App />)
  await expect.element(button('Continue here')).toBeEnabled()
  // Resuming beside a computer that already works would set two agents on one branch; "Continue
  // here" is the one way to take over.
  expect(button('Resume').elements()).toEqual([])
  await expect.element(page.getByText(/Running on another computer/)).toBeVisible()
  // A phase without tasks on which somebody works is still being planned, so the screen speaks of
  // the specs being written.
  const phases = idle.phases.map(phase => ({ ...phase, tasks: [] }))
  push('pipeline:stage06-event', { ...idle, elsewhere, phases })
  await expect.element(page.getByText(/is writing this phase’s VASK feature specs/)).toBeVisible()

  // Cut off between two phases: there is no “Resume”.
  const pending = phases.map(phase => ({ ...phase, status: 'pending' as const }))
  push('pipeline:stage06-event', { ...idle, phases: pending, interrupted: { run: 7, reason: 'Closed.' } })
  await expect.element(button('Start phase 2')).toBeVisible()
  await expect.element(page.getByText('Run #7 was interrupted')).toBeVisible()
  // The notice about the interrupted run may not point to a button that this state doesn't have.
  expect(page.getByText(/Resume goes on/).elements()).toEqual([])
})

test('a stage that can’t begin yet leads to the one that it waits for', async () => {
  shows(view06({ phase: 'locked', phases: [] }))
  await render(<App />)
  await button('Open stage 05').click()
  // Polled, since the route changes some time after the click has been handled.
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/5')
})

test('the testing stage is watched while it mends what it has found', async () => {
  const fix = { status: 'running', taskId: 'tsk_1', commit: null, reason: null, costUsd: 0 } as const
  // Makes the state of stage 07 for one finding. Without `more.fix` the fix is running and its
  // output is live; with it, `live` is null, and the output has to come from the log.
  const testing = (more: Partial<FindingView>, lines = outputOf(['cmd', '● Edit src/nurse/note.tsx'])) =>
    view07({
      checks: [
        checkOf('lint', {
          status: 'failed',
          findings: [findingOf('A var', { id: 'fnd_1', fix, ...more })],
        }),
      ],
      live: more.fix ? null : { key: 'fix:fnd_1', title: 'claude-code · fix · lint', lines },
    })
  // The ids are paired by their ending: `tsk_1` belongs to `fnd_1`, the finding in the state of
  // stage 07. That link is how a task here finds its output there.
  const task = (id: string, name: string) => ({
    id,
    name: `Fix: ${name}`,
    status: 'pending',
    commit: null,
    reason: null,
    findingId: id.replace('tsk', 'fnd'),
  })
  const fixes = { id: 'phs_9', number: 9, name: 'Fixes', status: 'pending', testingStage: 7 }
  shows({
    ...approved,
    fixes: { ...fixes, tasks: [task('tsk_1', 'A var'), task('tsk_2', 'A let')] },
  } as Stage06View)
  // The log of stage 06 is empty on purpose, so that the lines expected below can come from stage
  // 07 alone. The check log repeats its key, to show which one was read.
  answer({
    'pipeline:stage06-task-log': () => ok([]),
    'stage07:state': () => ok(testing({})),
    'stage07:check-log': (_, key) => ok(outputOf(['ok', `Read again: ${key}`])),
  })
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'Fixing A var' })).toBeVisible()
  await expect.element(page.getByText('● Edit src/nurse/note.tsx')).toBeVisible()
  await expectAccessible()

  const commit = '8c1d2e4f90ab37c5d6e7f8091a2b3c4d5e6f7a8b'
  // The fix is done now and nothing is live any more, so the finished task is picked and its
  // output read again under `fix:fnd_1`. The commit appears with its first seven characters.
  push('stage07:event', testing({ fix: { ...fix, status: 'done', commit } }))
  await button(/A var/).click()
  await expect.element(page.getByText('fixed in 8c1d2e4')).toBeVisible()
  await expect.element(page.getByText('Read again: fix:fnd_1')).toBeVisible()
})

describe('a merged phase', () => {
  const stages = stagesOf(['done', 'done', 'done', 'done', 'done', 'done'])
  // Finds a button inside the group that bears the phase's name; several phases have such buttons,
  // and a name alone could match more than one.
  const inPhase = (name: string) => page.getByRole('group', { name }).getByRole('button')
  // Gives the states to phases 1, 2 and so on: `deploysOf('live', 'replaced')` makes phase 1 live
  // as version 9c3e070 and phase 2 replaced as 9c3e071. A `url` goes with `live` alone.
  const deploysOf = (...states: PhaseDeploy['state'][]): PhaseDeploy[] =>
    states.map((state, index) => ({
      phase: index + 1,
      deploymentId: `dep_${index}`,
      version: `9c3e07${index}`,
      state,
      at: '',
      url: state === 'live' ? 'https://tidewatch-test.halden.example' : null,
    }))
  // Waits for the tabs. The tests that expect no button rely on it, as a page not yet drawn has
  // none either.
  const open = async () => {
    await render(<App />)
    await expect.element(tab(/Phase 1/)).toBeVisible()
  }
  beforeEach(() =>
    answer({
      'pipeline:get-project': () => ok(projectOf(stages)),
      'pipeline:stage06-state': () => ok(approved),
      'stage08:state': () => ok({ ...preview, phaseDeploys: deploysOf('live', 'replaced') }),
    }),
  )

  test('is deployed from its tab, and followed where that happens', async () => {
    await open()
    await expect.element(inPhase('Phase 1 · Tide table')).toHaveAccessibleName('Live in test (9c3e070)')
    await expectAccessible()
    // An ordinary refusal stays on this screen as a message that can be dismissed. The code
    // `setup_required` further down leads to stage 08 instead.
    answer({ 'stage08:deploy-phase': () => refused('Phase 2 isn’t merged.', 'invalid_state') })
    await inPhase('Phase 2 · Storm alarm').click()
    await expect.element(page.getByText('Couldn’t deploy to test: Phase 2 isn’t merged.')).toBeVisible()
    await button('Dismiss').click()
    await expect.element(page.getByText(/^Couldn’t deploy/)).not.toBeInTheDocument()

    answer({
      'stage08:state': () => ok(unset),
      'stage08:deploy-phase': () => refused('Set up the test environment first.', 'setup_required'),
    })
    await inPhase('Phase 2 · Storm alarm').click()
    await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/8')
    // Both clicks sent the same request. The second one was made as well: the need for a setup is
    // learnt from the refusal.
    expect(callsOf('stage08:deploy-phase')).toEqual(Array(2).fill(['prj_tidewatch', 2]))
  })

  test('waits while another one is deployed', async () => {
    await open()
    // Phase 1 is being deployed and the deploy of phase 2 has failed. Those two buttons stay
    // enabled because they lead to stage 08, while a phase not yet deployed has to wait.
    push('stage08:event', {
      ...preview,
      working: { since: '', activity: 'Building the image…', step: 'build_image' },
      phaseDeploys: deploysOf('running', 'failed'),
    })
    await expect.element(button('Deploying… (9c3e070)')).toBeEnabled()
    await expect.element(button('Deploy failed (9c3e071)')).toBeEnabled()
    await expect.element(button('Deploy to test')).toBeDisabled()
    await button('Deploy failed (9c3e071)').click()
    await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/8')
  })

  // Each row replaces one answer that the button depends on: a pipeline cut off after its seventh
  // stage, and a member without `canDeploy`.
  test.each<[string, Parameters<typeof answer>[0]]>([
    [
      'the project deploys nowhere for a test',
      { 'pipeline:get-project': () => ok(projectOf(stages.slice(0, 7))) },
    ],
    [
      'the member may not deploy',
      {
        'workspace:resolve': () => {
          const reader = me()
          const permissions = { ...reader.permissions, canDeploy: false }
          return ok({ status: 'ready', me: { ...reader, permissions } })
        },
      },
    ],
  ])('has no button for it where %s', async (_, answers) => {
    answer(answers)
    await open()
    expect(page.getByRole('group', { name: /^Phase/ }).elements()).toEqual([])
    // Stage 08 isn't even asked for its state where its button can't be shown.
    expect(callsOf('stage08:state')).toEqual([])
  })
})

/**
 * One file for each case: `belongs` is ticked from the start, `asks` makes the screen ask about
 * the file, `isUnsure` adds the remark about a command of the agent, and `isKey` marks a private
 * key, which can't be ticked.
 */
const USERS_FILES = [
  { path: 'prices.js', belongs: true, asks: true },
  { path: 'pay.js', belongs: false, asks: true, isUnsure: true },
  { path: 'salaries.txt', belongs: false, asks: false },
  { path: 'deploy', belongs: false, asks: false, isKey: true },
]

test('of the files that nobody has committed, the user picks those in which they have mended something', async () => {
  shows({ ...returned, asksForFiles: true })
  answer({
    'pipeline:stage06-users-files': () => ok(USERS_FILES),
    'pipeline:stage06-take-files': () => ok(approved),
  })
  await render(<App />)
  // Two of the four files have `asks` set; the other two don't count here.
  await expect.element(page.getByText('Your changes to 2 files aren’t part of the product yet')).toBeVisible()
  await page.getByRole('checkbox', { name: 'pay.js · perhaps written by a command of the agent' }).click()
  await expectAccessible()
  await button('Continue with the ticked files').click()
  // `prices.js` was ticked already and `pay.js` by the click, so both are sent. The first argument
  // is the project.
  expect(callsOf('pipeline:stage06-take-files')).toEqual([[expect.any(String), ['prices.js', 'pay.js']]])
})

test('whoever was asked for their files can go on when there are none any more, or nobody can read them', async () => {
  shows({ ...returned, asksForFiles: true })
  // Read at every call, so turning it changes the answer to "Try again" without setting a new one.
  let canRead = false
  answer({
    'pipeline:stage06-users-files': () => (canRead ? ok([]) : refused('The disk is full.', 'git_failed')),
    'pipeline:stage06-take-files': () => ok(approved),
  })
  await render(<App />)
  await expect.element(page.getByText('The disk is full.')).toBeVisible()
  // Files that can't be read must not hold up the stage: the user can go on without them.
  await expect.element(button('Continue without them')).toBeEnabled()
  canRead = true
  await button('Try again').click()
  await button('Continue').click()
  // An empty list is still sent, as it is the answer that the stage waits for.
  expect(callsOf('pipeline:stage06-take-files')).toEqual([[expect.any(String), []]])
})

test('a phase isn’t merged as long as a ticked file of the user’s waits to be added', async () => {
  shows(review)
  answer({
    'pipeline:stage06-users-files': () => ok(USERS_FILES),
    'pipeline:stage06-refresh-checks': () => ok(review),
  })
  await render(<App />)
  await button(/^Approve phase/).click()
  const dialog = page.getByRole('dialog')
  // The agent has worked on that one, too.
  await expect.element(dialog.getByText('Merge and approve')).toBeDisabled()
  await expect.element(dialog.getByRole('button', { name: 'Add to this phase' })).toBeEnabled()
  // Unticking the file settles the question just as adding it would: it stays out, and the phase
  // can be merged.
  await dialog.getByRole('checkbox', { name: 'prices.js' }).click()
  await expect.element(dialog.getByText('Merge and approve')).toBeEnabled()
  // The two files without `asks`, `salaries.txt` and `deploy`, are folded away behind this line.
  // The click opens it, and the key among them can't be ticked.
  await dialog.getByText('2 of your changed files stay out').click()
  await expect.element(dialog.getByRole('checkbox', { name: /^deploy · a private key/ })).toBeDisabled()
})

test('a file that changed while the agent ran a command is named, and can be left out', async () => {
  // One commit with two files: the notice counts files, and each can be left out by itself.
  const ownCommits = [{ sha: 'a'.repeat(40), subject: 'feat: alarm', files: ['built.js', 'page.js'] }]
  shows({ ...review, approves: { ...review.approves!, ownCommits } })
  answer({
    'pipeline:stage06-refresh-checks': () => ok(review),
    'pipeline:stage06-leave-out-files': () => ok(review),
  })
  await render(<App />)
  await button(/^Approve phase/).click()
  const dialog = page.getByRole('dialog')
  await expect.element(dialog.getByText('2 files changed while the agent worked')).toBeVisible()
  await expectAccessible()
  await dialog.getByRole('button', { name: 'Leave out page.js' }).click()
  // `page.js` alone is sent; `built.js` stays in the phase, as nobody has left it out.
  expect(callsOf('pipeline:stage06-leave-out-files')).toEqual([[expect.any(String), ['page.js']]])
})

/*
 * Drives the whole application in a browser against a fake bridge, to check the screen of stage 07
 * from starting a run to approving its results. Before each test the bridge gets default answers
 * with a run in progress, and a test replaces the answers it needs before it renders. Pushed
 * events then stand for changes that arrive while the screen is open. The tests look at what is
 * visible, enabled or focused, and at the calls that reached the bridge.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { FindingView, Stage07View } from '../../../main/stages/checks/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { runOf } from '../for-tests'
import {
  approved,
  checkOf,
  dismissed,
  findingOf,
  outputOf,
  queuedCheck,
  ready,
  review,
  running,
  SEMGREP,
  view07,
} from './for-tests'

const PROJECT = 'prj_tidewatch'
/**
 * Six entries for stages 1 to 6, so that stage 7 is the one whose turn it is.
 */
const DONE = Array.from({ length: 6 }, () => 'done' as const)

/**
 * With `exact`, a string has to be the whole name: “Run checks” doesn't find “Run the checks
 * again”.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The name of a check's button goes on with its status, as in “Build & run , no result”. The
 * separator in the pattern keeps apart a check and other buttons that merely begin with its name,
 * such as tabs. The name goes into the pattern unescaped, so it must have no special characters.
 */
const check = (name: string) => page.getByRole('button', { name: new RegExp(`^${name} , `) })
const finding = (title: string | RegExp) => page.getByRole('article', { name: title })
/**
 * Replaces the state that the screen loads, so it has to come before `render`. Later changes go
 * through `push`.
 */
const shows = (state: Stage07View) => answer({ 'stage07:state': () => ok(state) })

/** The semgrep check alone, with these. */
const having = (findings: FindingView[], more: Partial<Stage07View> = {}): Stage07View => ({
  ...review,
  checks: [checkOf('semgrep', { status: 'needs_review', findings })],
  ...more,
})

beforeEach(() =>
  openProjectScreen('/pipeline/stage/7', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(DONE))),
    'stage07:state': () => ok(running),
    'stage07:check-log': (_, key) => ok(outputOf(['info', `Printed by ${key}`])),
  }),
)

// Nothing is clicked here: the navigation state alone has to start the run. The count of calls
// also fails the test if the screen starts it twice, for instance on a second render.
test('the checks are run by whoever comes from the pipeline for it', async () => {
  shows(view07())
  answer({ 'stage07:start': () => ok(running) })
  await router.navigate('/pipeline/stage/7', { state: AUTO_START })
  await render(<App />)
  await expect.element(button('Cancel run')).toBeVisible()
  expect(callsOf('stage07:start')).toHaveLength(1)
})

const elsewhere = { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 }
/**
 * Takes the run and checks of `running` but has no work going on. The run keeps its status,
 * whereas the row with `closed` puts a failed run in its place; both must offer “Resume”.
 */
const cutOff = { ...running, phase: 'interrupted', working: null, live: null } as const
const closed = (code: string) => runOf(9, { status: 'failed', error: { code, message: 'Plovin closed.' } })
const canceled = runOf(9, { status: 'canceled' })

// Each row has a name, a state and the texts of all primary buttons that can be pressed in it. An
// empty list means that nothing leads on, as when another computer has the run.
test.each<[string, Stage07View, string[]]>([
  ['the stage before isn’t approved', view07({ phase: 'locked' }), ['Open stage 06']],
  ['nothing has run', view07(), ['Run checks']],
  ['the run was canceled at once', view07({ run: canceled }), ['Run the checks again']],
  [
    'the run was canceled later',
    { ...review, phase: 'not_started', run: canceled },
    ['Run the checks again'],
  ],
  ['the repository is gone', view07({ error: 'Gone.', missingRepository: 'a/b' }), ['Create a/b on GitHub']],
  ['checks run', running, ['Create fix tasks']],
  ['another computer runs them', { ...running, working: null, live: null, elsewhere }, []],
  ['the run was cut off', cutOff, ['Resume']],
  ['the application was closed', { ...cutOff, run: closed('interrupted') }, ['Resume']],
  ['findings wait for somebody', review, ['Create fix tasks']],
  [
    'the code has changed since',
    { ...ready, phase: 'review', gateReasons: ['The code has changed.'] },
    ['Re-run all'],
  ],
  ['everything is settled', ready, ['Approve Build-result.md']],
  ['the stage is approved', approved, ['Continue to stage 08']],
])('one thing leads on when %s', async (_, state, ways) => {
  shows(state)
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'Testing', exact: true })).toBeVisible()
  // `querySelectorAll` doesn't wait, so the heading is awaited first. `:enabled` matters because
  // the approve button is primary in every phase that shows it, and merely disabled until the
  // stage is ready. Comparing the full list also catches a second primary button.
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  expect([...primary].map(({ textContent }) => textContent)).toEqual(ways)
})

test('a stage that has sent its findings back waits for the mended code', async () => {
  const from = { stageNumber: 7, runId: 'run_1', reasons: [], findingIds: [] }
  const loopReturn = { iteration: 1, from, attempts: 1, maxAttempts: 3 }
  // The return is noted on stage 6, the one before this, since the locked screen reads
  // `loopReturn` from its upstream neighbour and not from its own state.
  const stages = stagesOf(DONE).map(stage => (stage.number === 6 ? { ...stage, loopReturn } : stage))
  answer({ 'pipeline:get-project': () => ok(projectOf(stages)) })
  shows(view07({ phase: 'locked' }))
  await render(<App />)
  await expect.element(page.getByText('Testing starts again once the code is mended')).toBeVisible()
})

test('the check that needs a look is shown, until the user picks one or works on it', async () => {
  await router.navigate('/pipeline/stage/7?tab=log')
  await render(<App />)
  await expect.element(page.getByText('Printed by unit')).toBeVisible()
  await check('SonarQube').click()
  await expect.element(page.getByText('Background task in progress')).toBeVisible()
  // The full list of calls shows that the log of `unit` was fetched once, and that picking
  // SonarQube fetched none: its text comes without this call.
  expect(callsOf('stage07:check-log')).toEqual([[PROJECT, 'unit']])
  // The clone has equal contents but is a new object, as any state from an event would be. Its
  // arrival must not undo the tab and check the user has chosen.
  push('stage07:event', structuredClone(running))
  await expect.element(page.getByRole('tab', { name: 'Log' })).toHaveAttribute('aria-selected', 'true')

  // What nobody can tell looks like no failure of the code.
  await expect.element(page.getByRole('button', { name: /^Build & run , no result/ })).toBeVisible()
  await check('Build & run').click()
  await page.getByRole('tab', { name: /^Findings/ }).click()
  await button('Open Integrations').click()
  await expect.poll(() => router.state.location.pathname).toBe('/integrations')
})

test('no check runs next in a run that was canceled', async () => {
  // Spread after `running`, so it overrides the phase, run and work there. What remains is a
  // queued check in a run that will never get to it.
  const stopped = { phase: 'not_started', run: canceled, working: null, live: null } as const
  shows({ ...running, ...stopped, checks: [queuedCheck('lint')] })
  await render(<App />)
  await expect.element(page.getByText('Lint hasn’t run.')).toBeVisible()
})

test('output that can’t be had isn’t taken for none', async () => {
  answer({ 'stage07:check-log': () => refused('The log is away.') })
  await router.navigate('/pipeline/stage/7?tab=log')
  await render(<App />)
  await expect.element(page.getByText('The log is away.')).toBeVisible()
})

describe('a finding', () => {
  // The common part of a fix; each row adds its status, and a commit or reason where it has one.
  const fix = { taskId: 'tsk_1', commit: null, reason: null, costUsd: 0 }
  const sha = '8c1d2e4f90ab'
  const working = { since: '', activity: 'Semgrep · running…', check: 'semgrep', fix: null } as const

  // The columns are the name, the changes to the finding, the changes to the stage, the text on
  // the card and the one button offered besides dismissal. Null in the last two means that no text
  // is checked, or that no such button may be enabled. The commit is shown by its first seven
  // characters: `8c1d2e4f90ab` reads as `8c1d2e4`.
  test.each<[string, Partial<FindingView>, Partial<Stage07View>, string | null, string | null]>([
    ['is new', {}, {}, null, 'Fix with Claude Code'],
    [
      'is being mended',
      { fix: { ...fix, status: 'running' } },
      { working },
      'Claude Code is fixing it…',
      'Stop',
    ],
    ['waits', { fix: { ...fix, status: 'queued' } }, { working }, 'Queued for Claude Code', null],
    [
      'is mended as far as the agent knows',
      { fix: { ...fix, status: 'done', commit: sha } },
      { working },
      'Fixed in 8c1d2e4 · Semgrep runs again to confirm',
      null,
    ],
    [
      'is still there',
      { fix: { ...fix, status: 'done', commit: sha, reason: 'Semgrep still finds it.' } },
      {},
      'Claude Code couldn’t fix it in 8c1d2e4: Semgrep still finds it.',
      'Try again',
    ],
    [
      'can’t be mended',
      { fix: { ...fix, status: 'blocked', reason: 'It needs a key.' } },
      {},
      'Claude Code couldn’t fix it: It needs a key.',
      'Try again',
    ],
    ['belongs to a closed run', {}, { run: closed('interrupted'), phase: 'interrupted' }, null, null],
  ])('that %s says so, and what can be done', async (_, more, state, says, offers) => {
    const one = findingOf('The cookie lacks its flag', more)
    shows(having([one], state))
    await render(<App />)
    const card = finding('High: The cookie lacks its flag')
    if (says) await expect.element(card).toHaveTextContent(says)
    const ways = card.getByRole('button').elements() as HTMLButtonElement[]
    // Disabled buttons don't count as an offer. Dismissal is filtered out below, so these rows say
    // nothing about whether it is possible.
    const enabled = ways.filter(({ disabled }) => !disabled).map(({ textContent }) => textContent)
    expect(enabled.filter(name => name !== 'Dismiss with reason')).toEqual(offers ? [offers] : [])
  })

  test('is dismissed with a reason, alone or with others', async () => {
    shows(having(SEMGREP))
    await render(<App />)
    await page.getByLabelText('Select all (3)').click()
    // All three were selected, so this click takes the third out again and leaves two for the
    // dialog.
    await page.getByLabelText(`Select “${SEMGREP[2]!.title}”`).click()
    await button('Dismiss 2 with reason').click()
    const dialog = page.getByRole('dialog', { name: 'Dismiss 2 findings' })
    const reason = page.getByRole('textbox', { name: 'Reason' })
    await expect.element(reason).toHaveFocus()
    // Blanks are no reason: neither they nor Enter may send the dismissal, and the button stays
    // disabled.
    await userEvent.keyboard('  {Enter}')
    await expect.element(dialog.getByText('Dismiss', { exact: true })).toBeDisabled()
    await button('False positive').click()
    await expect.element(reason).toHaveFocus()
    await expectAccessible()

    // The first one was taken, and somebody else had begun with the second one.
    const [first, ...others] = SEMGREP
    answer({ 'stage07:dismiss-many': () => refused('Dismissed 1 of 2 findings.', 'partial') })
    await dialog.getByText('Dismiss', { exact: true }).click()
    // The event has the first finding dismissed and the second still open. The dialog stays, now
    // for one finding, and keeps the message of the refusal.
    push('stage07:event', having([{ ...first!, ...dismissed('False positive') }, ...others]))
    const rest = page.getByRole('dialog', { name: 'Dismiss finding' })
    await expect.element(rest).toHaveTextContent('Dismissed 1 of 2 findings.')
    answer({ 'stage07:dismiss': () => ok(ready) })
    await rest.getByText('Dismiss', { exact: true }).click()
    await expect.element(rest).not.toBeInTheDocument()
    // The dialog and the finding that led to it are gone, so the focus has to land on the section
    // of the open tab, which is labelled with the tab's id.
    await expect.element(page.getByRole('region', { name: 'findings', exact: true })).toHaveFocus()
    const [one, two] = SEMGREP.map(({ id }) => id)
    // The first attempt names both findings, the second just the one left, through the call for a
    // single finding. The reason is carried over without being picked again.
    expect(callsOf('stage07:dismiss-many')).toEqual([[PROJECT, [one, two], 'False positive']])
    expect(callsOf('stage07:dismiss')).toEqual([[PROJECT, two, 'False positive']])
  })
})

test('files that an agent has left unfinished are named before an approval merges them', async () => {
  shows({ ...ready, pending: ['src/half-a-fix.ts', 'notes.txt'] })
  await render(<App />)
  await expect.element(page.getByText(/^2 changed files aren’t part of the product yet/)).toBeVisible()
  await button('Approve Build-result.md').click()
  const files = page.getByRole('list', { name: 'Unfinished files' })
  // The names run together because the text of the list joins its items with nothing in between.
  await expect.element(files).toHaveTextContent('src/half-a-fix.tsnotes.txt')
  await expectAccessible()
})

test('the results are approved as they are seen, with a note', async () => {
  // Three cases: a file already counted in, one that is left out but asked about, and one left out
  // without asking. The approval below sends `pay.js`, and `round.js` once it is ticked, but not
  // `salaries.txt`.
  const usersFiles = [
    { path: 'pay.js', belongs: true, asks: true },
    { path: 'round.js', belongs: false, asks: true },
    { path: 'salaries.txt', belongs: false, asks: false },
  ]
  shows({ ...ready, usersFiles })
  answer({ 'stage07:approve': () => refused('The code has changed.', 'gate_not_satisfied') })
  await render(<App />)
  await expect.element(page.getByText('Waiting for your approval')).toBeVisible()
  await button('Approve Build-result.md').click()
  const dialog = page.getByRole('dialog', { name: 'Approve Build-result.md' })
  await expect.element(dialog).toHaveTextContent('7 of 8 checks passed')
  await expect.element(dialog).toHaveTextContent('6 findings dismissed with a reason')
  await expect.element(dialog).toHaveTextContent('Not checked: Build & run')
  // Typed without clicking first, so the note must have the focus when the dialog opens. The
  // blanks around it are gone in the call: “ Good. ” is sent as “Good.”.
  await userEvent.keyboard(' Good. ')
  await dialog.getByRole('checkbox', { name: 'round.js' }).click()
  // Who has left it out isn't asked again.
  await expect.element(dialog.getByText('salaries.txt')).not.toBeVisible()
  await dialog.getByText('Approve', { exact: true }).click()
  // A refusal leaves the dialog open and is told inside it, where the note and the ticked files
  // still are.
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The code has changed.')
  expect(callsOf('stage07:approve')).toEqual([[PROJECT, 'Good.', 'results-9', ['pay.js', 'round.js']]])

  // Somebody has run a check again meanwhile.
  push('stage07:event', { ...ready, gateReasons: ['Checks are still running.'] })
  // The open dialog follows the state: a new gate reason blocks the approval even though the phase
  // is still `ready`.
  await expect.element(dialog.getByText('Approve', { exact: true })).toBeDisabled()
})

test('what “Build & run” hasn’t built yet can’t be approved', async () => {
  const usersFiles = [{ path: 'round.js', belongs: false, asks: true }]
  // Marks the build check alone as one whose result depends on which files belong to the product.
  const checks = ready.checks.map(check => ({ ...check, isOfProduct: check.key === 'build' }))
  shows({ ...ready, checks, usersFiles })
  answer({ 'stage07:pick-files': () => ok(ready) })
  await render(<App />)
  await button('Approve Build-result.md').click()
  const dialog = page.getByRole('dialog', { name: 'Approve Build-result.md' })
  // Enabled at first, since the build has seen the product as it is. Ticking `round.js` changes
  // the product, so its result no longer covers what would be approved.
  await expect.element(dialog.getByText('Approve', { exact: true })).toBeEnabled()
  await dialog.getByRole('checkbox', { name: 'round.js' }).click()
  await expect.element(dialog.getByText('Approve', { exact: true })).toBeDisabled()
  await expect.element(dialog).toHaveTextContent('Build & run hasn’t seen the product with these files yet')
  await dialog.getByRole('button', { name: 'Check again with these files' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The new choice of files goes out by its own call, and the dialog closes because the approval
  // has to wait for the new result.
  expect(callsOf('stage07:pick-files')).toEqual([[PROJECT, ['round.js']]])
})

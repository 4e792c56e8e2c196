// What a validation has found, fixed by an agent in a real checkout: on to the base branch, a deployment, and the next validation.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { shownStatus } from '../../../../common/whose-turn'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { device } from '../../../core/device'
import { newFailure } from '../../../core/result'
import { createDeployment, finishDeployment } from '../../../deploy/service'
import {
  call,
  claimDrive,
  driveMark,
  endDrive,
  getProject,
  getRun,
  inDrive,
  patchRun,
  startRun,
} from '../../../session'
import { must } from '../../../session/for-tests'
import type { Run } from '../../../session/records'
import { workNow } from '../../common/record'
import { isIdle, start } from '../../common/work'
import { testStages } from '../../for-tests'
import { BY_HAND } from '../../test-deploy/drive/for-tests'
import { isFixing, type Stage09Memory } from '../memory'
import { stage09 } from '../operations'
import { setWaiver } from '../record/waivers-file'
import { store } from '../store'
import { scenarioProblem } from '../verdict/waivers'
import { nextSteps } from './attempt'
import { startFixing } from './autopilot'
import type { NotDeployed } from './deploy'
import { autoFixes } from './state'

/** Why its scenario fails. */
type Outcome = string | null

/** The pipeline service knows of a validation that has come to its end. */
async function validated(id: string, error: Outcome): Promise<Run> {
  // The run is made under stage 9 as if a user had asked for it, so the failure that the tests
  // start from was never begun by the autopilot.
  const run = must(await startRun(id, 9, { trigger: 'user', device: device() }))
  const status = error ? 'failed' : 'passed'
  const scenarios = [{ key: 'S-01', feature: 'Ticket sales', name: 'Sells a ticket', status, error }]
  // Scenarios go first, because the service answers with their ids, and the requirement check
  // below names one as its evidence.
  const [scenario] = must(await call<{ id: string }[]>('POST', `/runs/${run.id}/scenarios`, { scenarios }))
  const requirementChecks = [
    {
      requirementId: 'R-01',
      requirementText: 'Tickets can be bought',
      verified: !error,
      evidenceScenarioIds: [scenario!.id],
    },
  ]
  must(await call('POST', `/runs/${run.id}/requirement-checks`, { requirementChecks }))
  // A run ends in `needs_review` whether it passed or not. What failed is told only by the
  // scenario's status and the requirement's `verified`.
  return must(await patchRun(run.id, { status: 'needs_review' }))
}

/**
 * Sets up a project whose last validation failed, and replaces the two slow steps of an attempt.
 * `ends` is one queue for both mocks, in the order in which the autopilot reaches them: an object
 * is a deployment that didn't work, a string is the end of a validation. `deployed` keeps the
 * order of what was asked for.
 */
async function failedShop(error = 'Step 2, expect_text “Paid” on /buy: not on the page') {
  const t = await testStages({ upTo: 'validation', ...BY_HAND })
  await validated(t.id, error)
  must(await stage09.state(t.id))
  const record = must(await store.recordOf(t.id))
  const deployed: string[] = []
  const ends: ('passes' | string | NotDeployed)[] = []
  // In place of a host and a browser.
  vi.spyOn(nextSteps, 'deploy').mockImplementation(async ({ sha }) => {
    // Noted before the result is known, so a commit whose deployment is refused is in the list
    // too.
    deployed.push(sha)
    // Only an object is taken from the queue here. With `next('passes')`, the deployment answers
    // null, which means live, and leaves the string to the validation that follows.
    return typeof ends[0] === 'object' ? (ends.shift() as NotDeployed) : null
  })
  vi.spyOn(nextSteps, 'validate').mockImplementation((_, replan) => {
    // A new plan stands in the same list as the commits, so a test can tell that one happened
    // without the other.
    if (replan) deployed.push('a new plan')
    const end = ends.shift() as string
    // 'passes' becomes null, and any other string is the new reason for failing. An empty queue
    // counts as passing, too.
    validateAgain(record, end === 'passes' ? null : end)
  })
  return {
    ...t,
    record,
    deployed,
    /** What comes of each fix. */
    next: (...planned: typeof ends) => ends.push(...planned),
    /** How lists show the stage, and the project. */
    async shown() {
      // `stages` counts from zero, so index 8 is stage 9.
      const { stages, state } = must(await getProject(t.id))
      return [shownStatus(stages[8]!), state]
    },
    /** What was noted, once nothing goes on. */
    async notes() {
      // The trail is complete only when the autopilot's work is over. It also keeps growing within
      // a test, even over `autoFixes.reset`, which is why later checks cut off the earlier notes
      // with `slice`.
      await vi.waitFor(() => expect(isFixing(record)).toBe(false))
      return autoFixes
        .stateOf(t.id)
        .trail.map(({ source, title, outcome }) => `${outcome} ${source}: ${title}`)
    },
  }
}

/**
 * Stands in for a whole validation. It is the record's main work, as no name for side work is
 * given to `start`, so it can run while the autopilot waits for it. `ms` keeps it going long
 * enough for a test to act meanwhile.
 */
const validateAgain = (record: Stage09Memory, error: Outcome, ms = 0) =>
  start(
    store,
    record,
    { ...workNow('Starting…'), scenario: null },
    {
      async run() {
        await sleep(ms)
        // The service gets a new run first. Then the record in memory is changed to match, as
        // `canFix` and the signature of the failures are read from there.
        await validated(record.project.id, error)
        const [scenario] = record.scenarios
        Object.assign(scenario!, { status: error ? 'failed' : 'passed', error })
        Object.assign(record.requirements[0]!, { verified: !error })
      },
      async failed({ message }) {
        record.error = newFailure('error', message)
      },
    },
  )

const FIXER = /as the fixer of stage 09/

test('a scenario that expects what nobody asked for has a new plan made, and not another product', async () => {
  const t = await failedShop()
  const wrong = 'scenario S-01: a page that says “Paid”, which no requirement names'
  // Nothing gets deployed in this case, so the validation with the new plan is what takes this
  // end.
  t.next('passes')
  t.planTurn(FIXER, [{ say: `BLOCKED: ${wrong}` }])
  startFixing(t.record)
  // Only the first note matters here: the one on passing comes after it.
  expect((await t.notes())[0]).toBe('applied agent: A scenario expects what nobody asked for')
  expect(t.deployed).toEqual(['a new plan'])
})

test('an agent’s question waits for its answer, and the fix that follows gets to the base branch and passes', async () => {
  const t = await failedShop()
  // The agent changes a file before it asks, so there is something half done to be put aside.
  t.planTurn(FIXER, [
    { write: 'buy.js', content: 'refund()\n' },
    { say: 'It depends.\n\nQUESTION: Are refunds sold too?' },
  ])
  startFixing(t.record)
  expect(await t.notes()).toEqual(['asked agent: Claude Code needs you'])
  // The attempt counts although it ended in a question. `enabled` is false throughout:
  // `startFixing` works without the switch.
  expect(must(await stage09.state(t.id)).autoFix).toMatchObject({
    enabled: false,
    attempts: 1,
    active: null,
    question: { text: 'Are refunds sold too?', message: 'It depends.' },
  })
  // What it had begun isn't in anybody's way.
  expect([t.deployed, t.checkout.status()]).toEqual([[], ''])

  // An answer of nothing but spaces is refused before any agent starts.
  expect(await stage09.fix(t.id, '  ')).toMatchObject({
    error: { message: 'Write an answer for the agent.' },
  })
  // The address shows this by now.
  t.seed.commit('prices.js', 'show(prices)\n')
  // The base branch gets ahead of the fixer's checkout. The next turn copies `prices.js`, which
  // works only if the checkout was brought up to date before the agent began.
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  t.planTurn(/Are refunds sold too\?\nThe user answered: Yes/, [
    { run: 'cp prices.js ~/read.js' },
    { write: 'buy.js', content: 'sell()\n' },
    // The agent isn't to commit by itself.
    { run: 'git add buy.js && git -c user.name=a -c user.email=a@b commit --quiet --message one' },
    { write: 'refund.js', content: 'refund()\n' },
    { write: '.vask/notes.md', content: 'Mine\n' },
    { say: 'COMMIT: fix(buy): sell the ticket' },
  ])
  t.next('passes')
  // The first attempt is under way from the first moment.
  expect(must(await stage09.fix(t.id, 'Yes')).autoFix).toMatchObject({ attempts: 1, active: {} })
  // The attempt that asked isn't counted any more after the answer, or this would say 2 automatic
  // fixes.
  expect((await t.notes()).slice(1)).toEqual([
    'answered user: You answered',
    `applied agent: Claude Code committed ${t.remote.git('rev-parse', 'main').slice(0, 7)}`,
    'applied plovin: Passed after 1 automatic fix',
  ])
  expect(t.deployed).toEqual([t.remote.git('rev-parse', 'main')])
  // The subject comes first, then the body, then the names of the files. Empty lines may stand
  // between, so the files are taken from the end.
  const [subject, body, ...files] = t.remote
    .git('log', '-1', '--name-only', '--format=%s%n%b', 'main')
    .split('\n')
  // The subject is the agent's `COMMIT:` line, not the message "one" of the commit that it made by
  // itself.
  expect([subject, body]).toEqual(['fix(buy): sell the ticket', 'Fixes the failed automated validation.'])
  // Both the file that the agent committed and the one it only wrote are in a single commit. Its
  // notes under `.vask` are left out.
  expect(files.slice(-2)).toEqual(['buy.js', 'refund.js'])
  // The tests haven't seen it.
  await expect.poll(async () => must(await getProject(t.id)).stages[6]).toMatchObject({ stale: true })
  // Passing ends the series, so a later failure has all attempts again.
  expect(autoFixes.stateOf(t.id)).toMatchObject({ attempts: 0, signatures: [] })
  expect(await stage09.fix(t.id)).toMatchObject({
    error: { message: 'There’s nothing failing to fix: run the validation first.' },
  })
  expect(existsSync(join(t.home, 'read.js'))).toBe(true)

  // The fix is live, and isn't deployed once more where the next agent has nothing to add.
  const commit = t.remote.git('rev-parse', 'main')
  // This records the fix's commit as what the test environment runs, which the real `deployFix`
  // would have brought about.
  const made = must(
    await createDeployment(t.id, { environment: 'test', route: 'docker', imageTag: 'v2', commit }),
  )
  must(await finishDeployment(made.id, 'succeeded'))
  validateAgain(t.record, 'Slow')
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  t.planTurn(FIXER, [{ say: 'It works here.' }])
  startFixing(t.record)
  expect((await t.notes()).at(-1)).toBe('asked agent: Claude Code finished without changing any file')
})

test('it ends where the next attempt would be the same, and where only the user can go on', async () => {
  const t = await failedShop('Step 3: it answered 500')
  // Each call needs other content, since a file equal to the one on the base branch would leave
  // nothing to commit.
  const changes = (content: string) => [{ write: 'buy.js', content }, { say: 'COMMIT: fix: sell' }]
  // Writing a report that says all is well is no fix: files under `.vask` don't count as a change.
  t.planTurn(FIXER, [
    { write: '.vask/validation/Validation-report.md', content: 'Fine.' },
    { say: 'It passes.' },
  ])
  startFixing(t.record)
  expect(await t.notes()).toEqual(['asked agent: Claude Code finished without changing any file'])
  expect(t.checkout.status()).toBe('')

  const detail = 'DATABASE_URL needs a value.'
  t.planTurn(FIXER, changes('1'))
  t.next({ title: 'The test deployment didn’t take the fix', detail, outcome: 'asked' })
  // This is the second attempt at the same failure, so a third would give up at once. The reset
  // below makes room for the next case.
  startFixing(t.record)
  expect((await t.notes()).slice(1)).toEqual(['asked plovin: The test deployment didn’t take the fix'])

  // The first attempts count, until somebody validates or asks anew.
  autoFixes.reset(t.id)
  t.planTurn(FIXER, changes('2'))
  t.planTurn(FIXER, changes('3'))
  t.next('Step 3: it answered 501', 'Step 3: it answered 502')
  startFixing(t.record)
  // Numbers are replaced by "#" in signatures, so 500, 501 and 502 are one failure. The attempts
  // at 500 and 501 are made, and at 502 the signature is there twice already, which is the limit.
  expect((await t.notes()).slice(2)).toEqual([
    expect.stringMatching(/^applied agent: Claude Code committed/),
    expect.stringMatching(/^applied agent: Claude Code committed/),
    'gave_up plovin: The same failure came back',
  ])

  // What the deployment lacked is there by now, and the fix still waits for it.
  autoFixes.reset(t.id)
  t.planTurn(FIXER, changes('4'))
  t.next({ title: 'The test deployment didn’t take the fix', detail, outcome: 'asked' })
  startFixing(t.record)
  expect((await t.notes()).slice(5)).toEqual(['asked plovin: The test deployment didn’t take the fix'])
  // Without any change the agent would normally be asked about. Here the commit of the refused
  // attempt isn't live yet, so that one is deployed. With the refused attempt it makes 2 fixes.
  t.planTurn(FIXER, [{ say: 'It is fixed already.' }])
  t.next('passes')
  startFixing(t.record)
  expect((await t.notes()).slice(6)).toEqual([
    `applied agent: Claude Code committed ${t.remote.git('rev-parse', 'main').slice(0, 7)}`,
    'applied plovin: Passed after 2 automatic fixes',
  ])
})

test('by itself it begins only where the user wants it, and switching it off ends nothing else', async () => {
  const t = await failedShop()
  // The turn never ends by itself, so the fix is still going on during the checks below.
  t.planTurn(FIXER, [{ say: 'Hm.' }, { hang: true }])
  const [scenario] = t.record.scenarios
  const waiver = { name: scenario!.name, problem: scenarioProblem(scenario!), note: 'Known' }
  const target = { kind: 'scenario', id: 'S-01' } as const
  // With S-01 waived, nothing is left open, although its requirement isn't verified either, and
  // `canFix` says no.
  setWaiver(t.id, target, waiver)
  must(await stage09.setAutoFix(t.id, true))
  // `setAutoFix` doesn't wait for the start that it may cause, so a wrong one needs time to show.
  await sleep(500)
  expect(isFixing(t.record)).toBe(false)

  setWaiver(t.id, target, null)
  must(await stage09.setAutoFix(t.id, true))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(1))
  // Everybody sees that it is nobody's turn, and no second agent changes the same code.
  expect(await t.shown()).toEqual(['running', 'running'])
  const { lastRunId } = must(await getProject(t.id)).stages[8]!
  const other = { device: 'other', mends: true }
  // The fixer holds the finished run for as long as it works, so another computer can't claim it.
  expect(await claimDrive(lastRunId!, other)).toMatchObject({ error: { code: 'conflict' } })
  expect(await stage09.start(t.id)).toMatchObject({ error: { message: 'The agent is fixing the app.' } })
  // The answer comes before the agent has ended: the work is still there, but only stopping.
  expect(must(await stage09.setAutoFix(t.id, false)).autoFix).toMatchObject({
    enabled: false,
    active: { activity: 'Stopping…' },
  })
  // A fix that the user stopped isn't noted as failed.
  expect(await t.notes()).toEqual([])
  expect(await t.shown()).toEqual(['needs_review', 'waiting_approval'])

  must(await claimDrive(lastRunId!, other))
  // Nothing here has heard of it yet.
  startFixing(t.record)
  expect(await t.notes()).toEqual([])
  await vi.waitFor(() => expect(t.record.error?.message).toBe('Another computer is already fixing this.'))
  // Still the one turn from before: the claim fails before an agent is begun.
  expect(t.turns()).toHaveLength(1)
  expect(await stage09.fix(t.id)).toMatchObject({ error: { code: 'driven_elsewhere' } })
  const run = must(await getRun(lastRunId!))
  // Ends the other computer's drive under its own mark, read from the run just fetched, so that
  // this one can go on.
  await inDrive(driveMark(run), () => endDrive(run.id))

  // The user's own validation goes on.
  validateAgain(t.record, 'Slow', 1000)
  must(await stage09.setAutoFix(t.id, false))
  expect(t.record.controller?.signal.aborted).toBe(false)
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  expect(must(await stage09.state(t.id))).toMatchObject({ phase: 'review', error: null })
})

test('the user’s own files are in no fix, and what an application that was killed has left of one belongs to the next', async () => {
  const t = await failedShop()
  t.planTurn(FIXER, [{ say: 'QUESTION: Now?' }])
  startFixing(t.record)
  await t.notes()
  t.checkout.write('notes.txt', 'Mine\n')
  // The agent adds to a file that the user has already changed. The two can't be told apart, so
  // the user is asked.
  t.planTurn(FIXER, [{ write: 'notes.txt', content: 'Mine\nsell()\n' }, { say: 'COMMIT: fix: sell' }])
  startFixing(t.record)
  expect((await t.notes()).at(-1)).toBe('asked plovin: Claude Code changed what you are changing too')
  autoFixes.reset(t.id)
  t.checkout.make('buy.js', 'sell()\n')
  t.checkout.write('todo.txt', 'sell()\n')
  t.planTurn(FIXER, [{ say: 'COMMIT: fix: sell' }])
  t.next('passes')
  startFixing(t.record)
  expect((await t.notes()).at(-1)).toBe('applied plovin: Passed after 1 automatic fix')
  expect(t.remote.git('show', '--name-only', '--format=', 'main')).toBe('buy.js')
  // Both files of the user are still there, and still untracked.
  expect(t.checkout.status()).toBe('?? notes.txt\n?? todo.txt')
})

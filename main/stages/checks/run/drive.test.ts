/*
 * Drives whole passes over the queue on a small shop repository and looks at what they leave
 * behind: findings, fixes, runs, commits and the checkout. A test usually starts a run, queues
 * fixes for the findings and runs again, while planned agent turns, matched by a pattern, play the
 * part of the agent. Where something has to happen in the middle of a pass, the test calls drive
 * itself and waits for a file to appear. The time limit is one object that the tests share, so
 * whoever changes it has to put it back.
 */
import { expect, test, vi } from 'vitest'
import { remember } from '../../../core/process'
import { cancelRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { listFindings, resolveFinding } from '../../build'
import { shortenIntervals } from '../../whole-applications/short-intervals'
import { lint } from '../kinds/lint'
import { unitTests } from '../kinds/unit-tests'
import { store } from '../store'
import { drive } from './drive'
import { testShop } from './for-tests'
import { queueFix, stopFix } from './queue'

// Two checks are enough here. Their order matters: tests take checks[0] for lint, and lists of
// attempts or statuses name lint first and the unit tests second.
vi.mock(import('../suite'), async actual => ({ ...(await actual()), suiteFor: () => [lint, unitTests] }))

/** The time limit of every program that a check runs. */
const limit = vi.hoisted(() => ({ timeoutMinutes: 60 }))
// The limit is read at each call of testingPolicy, so a test can change it between two runs. It is
// spread last to win over the policy's own timeoutMinutes.
vi.mock(import('../policy/policy'), async actual => {
  const { testingPolicy, ...others } = await actual()
  return { ...others, testingPolicy: (...given) => ({ ...testingPolicy(...given), ...limit }) }
})

shortenIntervals()

const NEW_RUN = { kind: 'new-run' } as const
const HOUR_MS = 3_600_000
/**
 * Gives two lint findings, no-debugger and then no-empty. Without its first line the empty block
 * is still there, so one finding can be mended while the other stays.
 */
const FLAWED = 'debugger\nif (1) {\n}\n'

test('a finding is mended, what else has passed runs again on the new code, and a dismissal counts in the next run', async () => {
  // What findings are known by keeps its name.
  remember('DATABASE', 'no-debugger')
  const t = await testShop({ 'pay.js': FLAWED })
  t.planTurn(/Unexpected 'debugger'/, [
    { write: 'pay.js', content: 'if (1) {\n}\n' },
    { say: 'COMMIT: fix(pay): go on' },
  ])
  const record = await t.run(NEW_RUN)
  // Findings are results, not a failure of the pass, so error stays null beside them.
  expect([record.error, await t.findings('lint')]).toEqual([null, ['no-debugger: open', 'no-empty: open']])
  expect(record.runs.at(-1)).toMatchObject({ status: 'needs_review', outputs: [{ version: 1 }] })
  expect(t.remote.at('plovin/stage-07-testing', '.vask/testing/Build-result.md')).toContain(
    '**2 open findings to resolve.** 2 checks: 1 passed, 0 need review, 1 failed.',
  )

  const [mended, settled] = (await t.row('lint')).findings
  must(await resolveFinding(settled!.id, 'dismissed', 'It will be filled'))
  queueFix(record, mended!.id)
  // As if the first round had taken an hour.
  record.events[0]!.ts = new Date(Date.now() - HOUR_MS).toISOString()
  // Without a trigger the pass works off what was queued, within the same run: there is still one
  // run afterwards.
  await t.run()
  expect([record.error, await t.findings('lint')]).toEqual([
    null,
    ['no-debugger: fixed', 'no-empty: dismissed'],
  ])
  expect(record.fixes.get(mended!.id)).toMatchObject({ status: 'done', commit: record.commit?.sha })
  expect(t.remote.subjects('plovin/stage-07-testing')[1]).toBe('fix(pay): go on')
  // The fix has changed the code, so both checks ran a second time, including the one that had
  // passed. Lint stays at needs_review with its dismissed finding, yet this doesn't keep the run
  // from being done.
  expect(record.checks.map(({ attempt, status, code }) => [attempt, status, code === record.code])).toEqual([
    [2, 'needs_review', true],
    [2, 'passed', true],
  ])
  expect(record.runs).toMatchObject([{ status: 'done' }])
  // The first event was moved back by an hour, so only a duration that includes the first round
  // can be longer than that.
  expect(record.runs[0]!.durationMs).toBeGreaterThan(HOUR_MS)

  await t.run(NEW_RUN)
  expect(record.runs).toHaveLength(2)
  expect((await t.row('lint')).findings).toMatchObject([
    { rule: 'no-empty', resolutionReason: 'It will be filled (dismissed in run #1)' },
  ])
})

// A lint that times out or can't read its configuration says nothing about pay.js. Its two
// findings must stay open, and the obstacle becomes a finding of its own, which is fixed once that
// obstacle is gone.
test('a check that can’t look closes nothing', async () => {
  const t = await testShop({ 'pay.js': FLAWED })
  await t.run(NEW_RUN)
  const found = ['no-debugger: open', 'no-empty: open']
  const lintAgain = async () => {
    const record = await t.run({ kind: 'check', key: 'lint' })
    expect(record.runs).toMatchObject([{ status: 'needs_review' }])
    return t.findings('lint')
  }
  // 0.002 minutes are 0.002 × 60,000 = 120 ms, too short for lint to finish. The summary still
  // speaks of 1 minute.
  limit.timeoutMinutes = 0.002
  expect(await lintAgain()).toEqual([...found, 'plovin.timeout.lint: open'])
  expect((await t.row('lint')).summary).toBe('Lint didn’t finish in 1 minute (the time limit)')
  // Put back for the tests that follow as well, since they use the same object.
  limit.timeoutMinutes = 60
  // The bracket is never closed, so ESLint fails on its configuration before it gets to the code.
  t.checkout.write('eslint.config.js', 'export default [')
  expect(await lintAgain()).toEqual([...found, 'plovin.timeout.lint: fixed', 'eslint: open'])
  t.checkout.write('eslint.config.js', t.seed.read('eslint.config.js'))
  expect(await lintAgain()).toEqual([...found, 'plovin.timeout.lint: fixed', 'eslint: fixed'])
})

test('packages that can’t be installed are a finding that the agent mends; until then the last good results stay', async () => {
  const t = await testShop({ 'pay.js': FLAWED })
  await t.run(NEW_RUN)
  const { id, findings } = await t.row('lint')
  must(await resolveFinding(findings[0]!.id, 'dismissed', 'On purpose'))
  const good = t.seed.read('package.json')
  // The archive doesn't exist, so npm install fails on a local path, without depending on a
  // registry.
  t.seed.commit('package.json', '{ "dependencies": { "gone": "file:./gone.tgz" } }')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  // The capital X removes only what git ignores, as installed packages usually are. Left in place,
  // they could hide that the install fails.
  t.checkout.git('clean', '-fdXq')
  const record = await t.run(NEW_RUN)
  expect([record.error, await t.findings('lint')]).toEqual([null, ['plovin.error.install: open']])
  // Reads the row of the first run by its id. Its open finding has no reason yet, since a run that
  // couldn't install its packages must not supersede the last good results.
  const before = async () => must(await listFindings(id!)).map(({ resolutionReason }) => resolutionReason)
  expect(await before()).toEqual(['On purpose', null])

  // Nothing of that is forgotten.
  store.driver.forget(t.id)
  t.planTurn(/Installing dependencies failed \(npm install\): .*gone/, [
    { write: 'package.json', content: good },
    { say: 'COMMIT: fix: need nothing that is gone' },
  ])
  const again = await t.recordOf()
  queueFix(again, again.checks[0]!.findings[0]!.id)
  await t.run()
  expect([again === record, again.runs.length, again.error]).toEqual([false, 2, null])
  // Now that the install works, the second run takes the place of the first. Only the finding that
  // was still open is superseded; the dismissed one keeps its reason.
  expect(await before()).toEqual(['On purpose', 'Superseded by run #2.'])
  expect((await t.row('lint')).findings).toMatchObject([
    { rule: 'plovin.error.install', resolution: 'fixed' },
    { resolution: 'open' },
    { resolutionReason: 'On purpose (dismissed in run #1)' },
  ])
})

// The broken dependency is in the workspace mail, and the fix leaves the root's package.json as it
// is. Looking for changes in that file alone would miss that a new install is worth trying.
test('an install that failed is tried again after a fix, also when that changed another package', async () => {
  const t = await testShop()
  t.seed.write('mail/package.json', '{ "name": "mail", "dependencies": { "gone": "file:./gone.tgz" } }')
  const root = JSON.parse(t.seed.read('package.json'))
  t.seed.commit('package.json', JSON.stringify({ ...root, workspaces: ['mail'] }))
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  t.checkout.git('clean', '-fdXq')
  t.planTurn(/Installing dependencies failed/, [
    { write: 'mail/package.json', content: '{ "name": "mail" }' },
    { say: 'COMMIT: fix: need nothing that is gone' },
  ])
  const record = await t.recordOf()
  const check = vi.mocked(unitTests.run).getMockImplementation()!
  // Replaces one call only, and then does what the mock did before. The fix joins the queue while
  // the pass is under way, so a single t.run covers the failed install, the fix and the next try.
  vi.mocked(unitTests.run).mockImplementationOnce(context => {
    // The user doesn't wait for the other checks.
    queueFix(record, record.checks[0]!.findings[0]!.id)
    return check(context)
  })
  await t.run(NEW_RUN)
  expect([record.error, await t.findings('lint')]).toEqual([null, ['plovin.error.install: fixed']])
})

test('one fix that mends several findings is paid for once', async () => {
  const t = await testShop({ 'pay.js': 'debugger\nif (1) {\n}\n' })
  // There is no turn for the other one.
  t.planTurn(/Unexpected 'debugger'/, [{ write: 'pay.js', content: '' }, { say: 'COMMIT: fix: a' }])
  const record = await t.run(NEW_RUN)
  for (const { id } of record.checks[0]!.findings) queueFix(record, id)
  await t.run()
  expect([record.error, await t.findings('lint')]).toEqual([null, ['no-debugger: fixed', 'no-empty: fixed']])
  // The second finding was queued too, but the first fix had already mended it, so no second entry
  // is left.
  expect([...record.fixes.values()].map(({ status }) => status)).toEqual(['done'])
  expect(record.checks.map(({ attempt }) => attempt)).toEqual([2, 2])
})

test('what a stopped fix has left belongs to the next one, and what a blocked one has left is kept apart', async () => {
  remember('DATABASE', 'halfway.js')
  const t = await testShop({ 'pay.js': FLAWED })
  const half = { write: 'halfway.js', content: 'export const half = 1\n' }
  // The turn writes half of its work and then hangs until stopFix ends it. The next turn has the
  // same pattern and serves the second try.
  t.planTurn(/Unexpected 'debugger'/, [half, { hang: true }])
  t.planTurn(/Unexpected 'debugger'/, [
    { write: 'pay.js', content: 'if (1) {\n}\n' },
    { say: 'COMMIT: fix: a' },
  ])
  t.planTurn(/Empty block/, [{ write: 'more.js', content: '' }, { say: 'BLOCKED: What belongs there?' }])
  const record = await t.run(NEW_RUN)
  const [first, second] = (await t.row('lint')).findings.map(({ id }) => id)
  queueFix(record, first!)
  queueFix(record, second!)
  drive(record)
  await vi.waitFor(() => expect(t.checkout.status()).toContain('halfway.js'))
  stopFix(record)
  await t.idle()
  expect([...record.fixes.values()].map(({ status, reason }) => [status, reason])).toEqual([
    ['failed', 'Stopped before it finished.'],
    ['blocked', 'What belongs there?'],
  ])
  // The stopped fix leaves its file in the checkout for the next try. The blocked fix's more.js is
  // gone from there and kept in a stash, so that it doesn't get into another fix's commit.
  expect([record.error, t.checkout.status()]).toEqual([null, '?? halfway.js'])
  expect(t.checkout.git('stash', 'list')).toContain('“Empty block statement.” fix (not committed)')
  // Nobody is done with the code yet.
  expect(record.checks.map(({ attempt }) => attempt)).toEqual([1, 1])

  queueFix(record, first!)
  await t.run()
  expect(t.checkout.status()).toBe('')
  // The second try never wrote this file, so it comes from the stopped one and was committed along
  // with the rest.
  expect(t.remote.at('plovin/stage-07-testing', 'halfway.js')).toBe(half.content.trim())
  expect(await t.findings('lint')).toEqual(['no-debugger: fixed', 'no-empty: open'])
})

test('clean results open the gate by themselves, and bring along nothing that the checks or the user have written', async () => {
  // The first time, somebody edits a file meanwhile.
  const writes = `import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
if (!existsSync('coverage')) writeFileSync('price.js', '2')
mkdirSync('coverage', { recursive: true })
writeFileSync('coverage/index.html', '')
`
  // check.js changes price.js only while there is no coverage folder, which it then makes. Later
  // runs therefore leave price.js alone.
  const t = await testShop({ 'check.js': writes, 'price.js': '1', 'more.js': '' })
  // It was so when the product was approved, perhaps on another computer. Nothing here has to be mended, so nobody is asked.
  t.checkout.write('more.js', 'export const more = 1\n')
  t.checkout.write('salaries.txt', 'private\n')
  const record = await t.run(NEW_RUN)
  const left = (files: string) =>
    `Left out of the merge, because a check wrote it: ${files}. Commit it yourself if it’s yours.`
  // Nobody has checked what would be merged.
  expect([record.error, record.stage.status, record.gitError]).toEqual([
    null,
    'needs_review',
    left('coverage, price.js'),
  ])
  expect(record.pending).toEqual([])
  // With price.js as committed, the checks see what would be merged, and the gate can open.
  t.checkout.git('checkout', '--quiet', '--', 'price.js')
  await t.run({ kind: 'check', key: 'lint' })
  expect([record.error, record.stage.status, record.gitError]).toEqual([null, 'done', left('coverage')])
  await vi.waitFor(() =>
    expect(t.remote.at('main', '.vask/testing/Build-result.md')).toContain('**Gate satisfied.**'),
  )
  // main has more.js as it was committed, empty, and not the user's edit.
  expect([t.remote.git('ls-tree', '--name-only', 'main'), t.remote.at('main', 'more.js')]).toEqual([
    expect.not.stringMatching(/coverage|salaries/),
    '',
  ])
  expect(t.checkout.status()).toBe(' M more.js\n?? coverage/\n?? salaries.txt')
})

test('a run that somebody cancels while a fix is made keeps nothing of it', async () => {
  const t = await testShop({ 'pay.js': FLAWED })
  t.planTurn(/Unexpected 'debugger'/, [{ write: 'half.js', content: '' }, { hang: true }])
  const record = await t.run(NEW_RUN)
  // Written before the fix begins, so it counts as the user's own file: it stays in the checkout,
  // while half.js goes into a stash.
  t.checkout.write('mine.js', '')
  queueFix(record, record.checks[0]!.findings[0]!.id)
  drive(record)
  await vi.waitFor(() => expect(t.checkout.status()).toContain('half.js'))
  // As a person does it, from outside the work.
  must(await cancelRun(record.runs[0]!.id))
  await t.idle()
  expect([(await t.recordOf()).error, t.checkout.status()]).toEqual([null, '?? mine.js'])
  expect(t.checkout.git('stash', 'list')).toContain('begun before the run was taken over or canceled')
  // The newest commit is still the document of the first pass, so the canceled fix has pushed
  // nothing.
  expect(t.remote.subjects('plovin/stage-07-testing')[0]).toBe('docs(stage-07): Build-result.md (run #1)')
})

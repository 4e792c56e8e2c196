/*
 * Pins down what the user is told about a phase's pull request. The first tests feed made-up logs
 * and check output straight to the excerpt functions. Most others open a pull request on a GitHub
 * double, change its repository or plan its next answers, and then read one report after another.
 * The order of those reads matters, because planned answers are used up and checks move on between
 * looks. `report.ts` also remembers repositories and commits for the whole process, so tests that
 * share a repository name can influence each other.
 */
import { expect, test } from 'vitest'
import { remember } from '../../../core/process'
import { github } from '../../../git'
import { testGitHub } from '../../../git/github/for-tests'
import { failureExcerpt, outputExcerpt } from './excerpt'
import { checksOf } from './refresh'
import { buildReport } from './report'

const textOf = (log: string) => failureExcerpt(log)?.map(({ kind, text }) => `${kind}: ${text}`)

/**
 * Twelve lines are more than an excerpt takes after a failure: in the early failure below, only 0
 * to 4 follow the error.
 */
const INSTALL = Array.from({ length: 12 }, (_, at) => `npm http fetch ${at}`).join('\n')

// Without a recognised failure, the six lines before the exit code are kept, so "one" drops out. A
// later `✕` wins over an early `npm ERR!`, and of several totals the last one counts. The long
// line has 7 + 193 = 200 characters and is cut to 159 plus the ellipsis.
test.each([
  ['says nothing', '\n##[group]Run npm test\n##[endgroup]\n\n', undefined],
  [
    'has no failure in it',
    'one\ntwo\nthree\nfour\nfive\nsix\nseven\n##[error]Process completed with exit code 1.',
    ['err: two', 'tool:   three', 'tool:   four', 'tool:   five', 'tool:   six', 'tool:   seven'],
  ],
  [
    'complains about the installation first',
    `npm ERR! an optional package\n${INSTALL}\n\u001b[31m ✕ signs in\u001b[0m\r\n\tat login.ts:3\n      Expected: 200\nTests:  1 failed, 4 passed\nmore`,
    [
      'err: ✕ signs in',
      'tool:   at login.ts:3',
      'tool:       Expected: 200',
      'text:   Tests:  1 failed, 4 passed',
    ],
  ],
  [
    'fails early, and counts at its end',
    `TypeError: x is undefined\n${INSTALL}\n2 passed\n3 passed\nbye`,
    [
      'err: TypeError: x is undefined',
      ...[0, 1, 2, 3, 4].map(at => `tool:   npm http fetch ${at}`),
      'text:   3 passed',
    ],
  ],
  [
    'has the time before each line',
    '\uFEFF2026-03-02T10:00:00.1234567Z ##[error]src/a.ts(1,2): error TS2322: no\n2026-03-02T10:00:01Z    indented',
    ['err: src/a.ts(1,2): error TS2322: no', 'tool:    indented'],
  ],
  ['has long lines', `Error: ${'x'.repeat(193)}`, [`err: Error: ${'x'.repeat(152)}…`]],
])('the excerpt of a log that %s', (_, log, excerpt) => {
  expect(textOf(log)).toEqual(excerpt)
})

test('a key of several lines stays out of the excerpt', () => {
  remember('DEPLOY_KEY', 'first-half-of-it\nsecond-half-of-it')
  // The time before the second half splits the key, so the remembered value occurs nowhere in the
  // raw log. It can only be found once the times are gone, and then both lines become one.
  const log =
    '2026-03-02T10:00:01Z Error: no\n2026-03-02T10:00:01Z first-half-of-it\n2026-03-02T10:00:01Z second-half-of-it'
  expect(textOf(log)).toEqual(['err: Error: no', 'tool:   [redacted DEPLOY_KEY]'])
})

test('a check’s own words become an excerpt without their markup', () => {
  expect(outputExcerpt({ title: 'Two <b>problems</b>', summary: null, text: '<br>\n  one\n\ntwo' })).toEqual([
    { kind: 'err', text: 'Two problems' },
    { kind: 'tool', text: '  one' },
    { kind: 'tool', text: '  two' },
  ])
  // Markup alone leaves no words, and that has to be null rather than an empty excerpt.
  expect(outputExcerpt({ title: null, summary: '<img>', text: null })).toBeNull()
})

/**
 * The repository is new, so its first pull request is number 1, which `report` relies on. Pass a
 * name of its own where a test depends on no checks having been seen: once `acme/shop` has had
 * some, `report.ts` expects them for its later commits too.
 */
async function pullRequest(name = 'acme/shop') {
  const double = await testGitHub()
  const repository = await double.addRepository(name, { 'a.txt': 'a\n' })
  await repository.commit({ 'b.txt': 'b\n' }, { branch: 'phase' })
  await github.openPullRequest(name, {
    title: 'Phase 1',
    head: 'phase',
    base: 'main',
    body: '',
    draft: false,
  })
  // By default there is no checkout to look for conflicts in.
  const report = (conflicts: Parameters<typeof buildReport>[0]['conflicts'] = async () => null) =>
    buildReport({ repository: name, number: 1, phase: 1, conflicts })
  return { double, repository, report }
}

test('checks are told with why they fail, the failed ones first, and a second failure is something new', async () => {
  const { double, repository, report } = await pullRequest()
  repository.checks.push([
    { name: 'lint', conclusion: 'neutral' },
    {
      name: 'test',
      conclusion: 'failure',
      log: 'npm ci\nnpm test\nFAIL login.test.ts\n  Expected: 200\nTests: 1 failed',
    },
    { name: 'build' },
    { name: 'audit', conclusion: 'failure', app: 'auditor', output: { title: 'One weak package' } },
  ])
  repository.statuses.push({ context: 'preview', state: 'error', description: 'Out of disk space' })
  const first = await report()
  // Four checks and one status make 5. Queued checks count as running, and the status `error` is
  // already a failure, which outweighs them.
  expect(first.ci).toMatchObject({ state: 'failure', total: 5, failed: 1, running: 4, runNumber: 1 })
  expect(first.checks.slice(1).map(({ state, durationMs }) => [state, durationMs])).toEqual(
    Array(4).fill(['queued', null]),
  )
  // No clock is moved: the checks get further as reports are read, and the fifth report finds them
  // all done.
  for (let looks = 0; looks < 3; looks++) await report()
  const done = await report()
  // `lint` ended as neutral, which is shown as skipped but also counted as passed, hence 2 with
  // `build`.
  expect(done).toMatchObject({
    phase: 1,
    number: 1,
    title: 'Phase 1',
    state: 'open',
    mergeable: 'clean',
    commits: 1,
    problems: ['3 of 5 checks failing'],
    canRerun: true,
    canFix: true,
    ci: { state: 'failure', total: 5, passed: 2, failed: 3, running: 0, provider: 'GitHub Actions' },
  })
  expect(done.checks.map(({ name, state, excerpt }) => [name, state, excerpt?.[0]?.text ?? null])).toEqual([
    ['audit', 'failed', 'One weak package'],
    ['preview', 'failed', 'Out of disk space'],
    ['test', 'failed', 'FAIL login.test.ts'],
    ['build', 'passed', null],
    ['lint', 'skipped', null],
  ])
  expect((await report()).signature).toBe(done.signature)
  // At least two reports have listed the failed `test` by now, yet its log was fetched once. The
  // other two failures bring their own words and need no log.
  const logs = () => double.calls().filter(call => call.endsWith('/logs')).length
  expect(logs()).toBe(1)

  const [run] = repository.runs
  await github.rerunFailedJobs('acme/shop', run!.id)
  for (let looks = 0; looks < 3; looks++) await report()
  const again = await report()
  expect(again.problems).toEqual(done.problems)
  // The wording is the same as before, but the signature holds the failed checks' ids, and a job
  // that is run again has a new one.
  expect(again.signature).not.toBe(done.signature)
  expect(logs()).toBe(2)
})

test('conflicts, missing commits and reviewers stand in the way until the pull request is merged or closed', async () => {
  const { double, repository, report } = await pullRequest()
  const [pull] = repository.pullRequests
  const file = { path: 'a.txt', hunks: 1, reason: 'changed on main too', lockfile: false }
  pull!.reviews.push({ user: { login: 'ben' }, state: 'CHANGES_REQUESTED' })
  repository.strict = true
  await repository.commit({ 'c.txt': 'c\n' })
  expect(await report(async () => ({ behind: 1, conflicts: [] }))).toMatchObject({
    mergeable: 'behind',
    behindBy: 1,
    problems: ['Behind main by 1 commit', 'Changes requested by 1 reviewer'],
    canFix: true,
  })
  // A failed look at the checkout counts as none: GitHub's word "behind" stays, only the number of
  // commits is lost.
  expect(await report(() => Promise.reject(new Error('offline')))).toMatchObject({
    behindBy: null,
    problems: ['Behind main', 'Changes requested by 1 reviewer'],
  })
  double.plan('GET /repos/acme/shop/pulls/1/reviews', { status: 502 })
  expect((await report()).review.unread).toBe('GitHub answered 502.')

  await repository.commit({ 'a.txt': 'theirs\n' })
  await repository.commit({ 'a.txt': 'ours\n' }, { branch: 'phase' })
  // Without the review, the conflict is the only problem left to list.
  pull!.reviews.length = 0
  expect(await report(async () => ({ behind: 2, conflicts: [file] }))).toMatchObject({
    mergeable: 'conflicts',
    conflicts: [file],
    problems: ['1 conflict with main'],
  })
  expect((await report()).problems).toEqual(['Conflicts with main'])
  // GitHub still speaks of conflicts while the checkout finds none and isn't behind. The answer is
  // taken as outdated, so nothing is reported or offered for fixing.
  const stale = await report(async () => ({ behind: 0, conflicts: [] }))
  expect(stale).toMatchObject({ mergeable: 'unknown', problems: [], canFix: false })

  pull!.state = 'closed'
  expect(await report()).toMatchObject({
    state: 'closed',
    mergeable: 'clean',
    problems: ['PR #1 was closed on GitHub'],
    canFix: false,
  })
})

test('no checks are none only when none will come', async () => {
  const { double, repository, report } = await pullRequest('acme/quiet')
  // When the workflows can't be listed for the moment, checks may still come, so "none" would be
  // premature.
  double.plan('GET /repos/acme/quiet/actions/workflows', { status: 502 })
  expect((await report()).ci.state).toBe('pending')
  double.plan('GET /repos/acme/quiet/actions/runs', { status: 502 })
  expect((await report()).ci.unread).toBe('GitHub answered 502.')
  // The commit was first seen moments ago, so it's the lack of an active workflow that decides
  // here, not the waiting time.
  expect((await report()).ci).toMatchObject({ state: 'none', total: 0, provider: null })

  await repository.commit({ '.github/workflows/ci.yml': 'on: push\n' })
  expect((await report()).ci.state).toBe('pending')
  double.plan(
    `GET /repos/acme/quiet/commits/${repository.pullRequests[0]!.headSha}/check-runs?per_page=100&filter=latest`,
    { status: 502 },
  )
  // An active workflow would make this pending, but nothing is awaited when the checks themselves
  // couldn't be read.
  expect((await report()).ci).toMatchObject({ state: 'none', unread: 'GitHub answered 502.' })
  double.plan(
    `GET /repos/acme/quiet/commits/${repository.pullRequests[0]!.headSha}/check-runs?per_page=100&filter=latest`,
    { status: 403, body: { message: 'Resource not accessible by personal access token' } },
  )
  expect((await report()).ci.unread).toContain('Resource not accessible')
})

test('checks are green only when all that was started has run', async () => {
  const { double, repository, report } = await pullRequest('acme/hasty')
  repository.statuses.push({ context: 'preview', state: 'success' })
  const run = { id: 7, name: 'CI', path: '.github/workflows/ci.yml' }
  const states = [
    { status: 'queued' },
    { status: 'completed', conclusion: 'startup_failure' },
    { status: 'completed', conclusion: 'success' },
  ]
  // Each report asks for the runs once and so takes one of these answers. The reports below must
  // therefore be read in turn, not at once.
  for (const state of states) {
    double.plan('GET /repos/acme/hasty/actions/runs', { body: { workflow_runs: [{ ...run, ...state }] } })
  }
  const seen = [await report(), await report(), await report()]
  // The status `preview` has passed all along. The queued run holds it at pending, and the run
  // that couldn't start adds a failed check of its own, sorted first.
  expect(seen.map(({ ci }) => ci.state)).toEqual(['pending', 'failure', 'success'])
  expect(seen.map(({ ci }) => ci.ending ?? false)).toEqual([true, false, false])
  expect(seen[1]!.checks[0]?.excerpt?.[0]?.text).toBe(
    'GitHub couldn’t start the workflow .github/workflows/ci.yml.',
  )
})

// `passed` includes the skipped checks, so it stays 3 throughout, and the summary subtracts: 3 - 1
// = 2 passed.
test.each([
  [0, 'All 3 checks passed'],
  [1, '2 checks passed, 1 skipped'],
  [3, 'All 3 checks were skipped'],
])('of three checks, %i were skipped', (skipped, summary) => {
  const runs = { provider: null, runNumber: null, durationMs: null, running: 0, failed: 0 }
  expect(checksOf({ state: 'success', total: 3, passed: 3, skipped, ...runs }, '').summary).toBe(summary)
})

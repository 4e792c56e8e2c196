/*
 * Runs a phase's pull request against a test double of GitHub, from its opening to the end of the
 * polling. The functions under test change the row and the record in place, so each test checks
 * both these and what the double has stored. Errors of GitHub are expected in `gitError`, not as
 * exceptions.
 */
import { expect, test, vi } from 'vitest'
import { must } from '../../../session/for-tests'
import { testPhases } from '../for-tests'
import { store } from '../phases/store'
import { ensurePullRequest, updatePrBody } from './open'
import { monitor, refreshReport } from './refresh'

test('a phase gets one pull request, whose text follows the work', async () => {
  const t = await testPhases()
  const { record, run, github } = t
  const row = record.phases[0]!
  const { double, repository } = github!
  row.goal = 'People can buy something.'
  const sha = await t.build(row)

  // The first call uses up this planned 502. The second one opens the pull request, and the third
  // finds `row.pr` and leaves it alone.
  double.plan('POST /repos/acme/shop/pulls', { status: 502 })
  await ensurePullRequest(record, run, row)
  expect(record.gitError).toBe('Couldn’t open the pull request: GitHub answered 502.')
  await ensurePullRequest(record, run, row)
  await ensurePullRequest(record, run, row)
  expect(record.gitError).toBeNull()
  // An array in `toMatchObject` has to match in length too, so a second pull request would fail
  // here.
  expect(repository.pullRequests).toMatchObject([
    { title: 'Phase 1 · Cart — Shop MVP', head: row.branch, base: 'main', draft: true },
  ])
  expect(row.pr).toMatchObject({ number: 1, draft: true, state: 'open' })
  expect(
    repository.pullRequests[0]!.body,
  ).toBe(`Phase 1 · Cart of the Shop MVP, built with VASK in Plovin Arbenza.

**Goal:** People can buy something.

### Features
- Cart

### VASK tasks
- [x] VASK-1 · Build Cart (${sha.slice(0, 7)})

### Exit criteria
- It works.

---
Approve the phase in Plovin to merge this pull request; the next phase starts from the merged branch.`)

  // Both updates run after this synchronous code, one behind the other, and build the text only
  // then. With `commit` null, no hash stands between the title and "— skipped".
  Object.assign(row.tasks[0]!, { status: 'blocked', commit: null })
  updatePrBody(record, row)
  row.tasks[0]!.status = 'canceled'
  updatePrBody(record, row)
  await vi.waitFor(() =>
    expect(repository.pullRequests[0]!.body).toContain('- [ ] VASK-1 · Build Cart — skipped\n'),
  )
})

test('what is committed after somebody has merged the pull request gets one of its own', async () => {
  const t = await testPhases()
  const { record, run } = t
  const row = record.phases[0]!
  const { double, repository } = t.github!
  await t.build(row)
  await ensurePullRequest(record, run, row)
  const [first] = repository.pullRequests
  // Merges behind the record's back: `row.pr` still says "open" until `ensurePullRequest` asks
  // GitHub.
  const merge = async () => {
    first!.draft = false
    const { access_token: token } = double.issueToken()
    const answer = await fetch(`${double.env.PLOVIN_GITHUB_API_URL}/repos/acme/shop/pulls/1/merge`, {
      method: 'PUT',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify({ commit_title: 'Merged by hand', commit_message: '' }),
    })
    expect(answer.status).toBe(200)
  }
  // The merged head has the phase's newest commit, so only the state changes and no second pull
  // request is opened.
  await merge()
  await ensurePullRequest(record, run, row)
  expect(row.pr).toMatchObject({ number: 1, state: 'merged' })

  await t.commit(row, 'src/more.ts', 'export const more = 1\n')
  // Somebody may approve the phase who has no clone of the repository.
  record.checkout = null
  // Without a checkout nothing is pushed, and the newest commit is taken from `row.commits`. The
  // merged head lacks it, so number 2 is opened, with just the one later file.
  await ensurePullRequest(record, run, row)
  expect(row.pr).toMatchObject({ number: 2, state: 'open' })
  expect(await refreshReport(record, row)).toMatchObject({ number: 2, files: 1 })
})

test('while a phase waits for approval its pull request is looked at by itself', async () => {
  const t = await testPhases()
  const { double, repository } = t.github!
  await t.build(t.record.phases[0]!)
  await ensurePullRequest(t.record, t.run, t.record.phases[0]!)
  await store.delivered(t.record)
  store.driver.forget(t.id)
  // Has to be planned before the record is read again, since that starts the polling.
  double.plan('GET /repos/acme/shop/pulls/1', { status: 502 })
  must(await store.recordOf(t.id))
  const view = () => store.driver.peek(t.id)
  await vi.waitFor(() =>
    expect(view()).toMatchObject({ gitError: 'Couldn’t read PR #1: GitHub answered 502.' }),
  )
  store.driver.forget(t.id)
  repository.strict = true
  await repository.commit({ 'other.txt': 'x\n' })
  const record = must(await store.recordOf(t.id))
  await vi.waitFor(() =>
    expect(view()).toMatchObject({ gitError: null, report: { problems: ['Behind main by 1 commit'] } }),
  )
  expect(record.monitor).not.toBeNull()
  // A merged pull request needs no more polling, and `monitor` clears the field before it returns.
  record.phases[0]!.pr!.state = 'merged'
  monitor(record, 0)
  expect(record.monitor).toBeNull()
})

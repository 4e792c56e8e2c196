import { expect, test, vi } from 'vitest'
import { testPhases } from '../testing'
import { ensurePullRequest, updatePrBody } from './open'
import { refreshReport } from './refresh'

test('a phase gets one pull request, whose text follows the work', async () => {
  const t = await testPhases()
  const { r, run, github } = t
  const row = r.phases[0]!
  const { double, repository } = github!
  row.goal = 'People can buy something.'
  const sha = await t.build(row)

  double.plan('POST /repos/acme/shop/pulls', { status: 502 })
  await ensurePullRequest(r, run, row)
  expect(r.gitError).toBe('Couldn’t open the pull request: GitHub answered 502.')
  await ensurePullRequest(r, run, row)
  await ensurePullRequest(r, run, row)
  expect(r.gitError).toBeNull()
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

  Object.assign(row.tasks[0]!, { status: 'blocked', commit: null })
  updatePrBody(r, row)
  row.tasks[0]!.status = 'canceled'
  updatePrBody(r, row)
  await vi.waitFor(() =>
    expect(repository.pullRequests[0]!.body).toContain('- [ ] VASK-1 · Build Cart — skipped\n'),
  )
})

test('what is committed after somebody has merged the pull request gets one of its own', async () => {
  const t = await testPhases()
  const { r, run } = t
  const row = r.phases[0]!
  const { double, repository } = t.github!
  await t.build(row)
  await ensurePullRequest(r, run, row)
  const [first] = repository.pullRequests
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
  await merge()
  await ensurePullRequest(r, run, row)
  expect(row.pr).toMatchObject({ number: 1, state: 'merged' })

  await t.commit(row, 'src/more.ts', 'export const more = 1\n')
  await ensurePullRequest(r, run, row)
  expect(row.pr).toMatchObject({ number: 2, state: 'open' })
  expect(await refreshReport(r, row)).toMatchObject({ number: 2, files: 1 })
})

// What is asked of GitHub’s interface, and how its answers and refusals are read.

import { expect, onTestFinished, test, vi } from 'vitest'
import { commitCheckRuns } from './checks'
import { deploymentEnvironmentUrl } from './deployments'
import { testGitHub } from './for-tests'
import {
  findPullRequest,
  getPullRequest,
  markReadyForReview,
  mergePullRequest,
  openPullRequest,
  pullRequestDiff,
  pullRequestReviews,
  updatePullRequest,
} from './pull-requests'
import {
  checkName,
  createRepository,
  listBranches,
  listRepositories,
  readRepositoryFile,
} from './repositories'
import { explain } from './request'
import {
  dispatchWorkflow,
  ensureTag,
  getWorkflowRun,
  jobLog,
  listWorkflows,
  rerunFailedJobs,
  workflowRuns,
  workflowRunsOf,
} from './workflows'

/** An answer whose message contains this. */
const refused = (message: string) => ({ ok: false, error: { message: expect.stringContaining(message) } })
/**
 * `draft: true` matters: the tests below use it to reach the draft refusal on merging and the
 * second attempt without a draft.
 */
const PULL = { title: 'Phase 1', head: 'phase', base: 'main', body: 'What it does.', draft: true }

test('makes a repository, finds it and reads from it, also after it has moved', async () => {
  const github = await testGitHub()
  const created = await createRepository({
    owner: 'acme',
    name: 'shop',
    private: true,
    description: 'x'.repeat(400),
  })
  // `createRepository` cuts the description before sending it, so the 400 characters given here
  // arrive as 350 instead of being refused for their length.
  expect(created).toMatchObject({
    ok: true,
    data: { fullName: 'acme/shop', defaultBranch: 'main', private: true },
  })
  expect(github.repository('acme/shop').description).toHaveLength(350)
  // The owner is compared with the account's login without regard to case. `ANA` therefore counts
  // as the user's own account and goes to `/user/repos`, not to `/orgs/ANA/repos`, and the list
  // names it `ana/own`.
  await createRepository({ owner: 'ANA', name: 'own', private: false })
  expect(await listRepositories()).toMatchObject({
    data: [{ name: 'ana/own', private: false }, { name: 'acme/shop' }],
  })

  // A bare `#` or `?` would end the path of a URL, and the branch has a slash and accents. Reading
  // this file back works only if each part of the path and the `ref` are encoded separately.
  await github.repository('acme/shop').commit({ 'docs/Été 1#?.md': 'Olá' }, { branch: 'ünï/x' })
  github.moveRepository('acme/shop', 'acme/store')
  expect(await listBranches('acme/shop')).toEqual({ ok: true, data: ['main', 'ünï/x'] })
  expect(await readRepositoryFile('acme/shop', 'docs/Été 1#?.md', 'ünï/x')).toEqual({
    ok: true,
    data: 'Olá',
  })
  // None of these is a failure for the caller. A missing file is a 404, which becomes null at
  // once, while an answer that isn't a base64 file, as for a folder, doesn't fit `File` and
  // becomes null too.
  for (const path of ['docs', 'none', '../../../../user']) {
    expect(await readRepositoryFile('acme/store', path, 'ünï/x')).toEqual({ ok: true, data: null })
  }
  expect(await listBranches('acme/none')).toMatchObject(refused('GitHub can’t find acme/none'))
})

test('checks a name before it is taken', async () => {
  const github = await testGitHub()
  await github.addRepository('acme/shop')
  // Gives null for a free name, a sentence for one that can't be had, and false when the check
  // itself failed, so `toBeNull` can't pass on a failed check.
  const reason = async (name: string) => {
    const checked = await checkName('acme', name)
    return checked.ok && checked.data.reason
  }
  const callsBefore = github.calls().length
  // Each name breaks another part of the rule: a space, 101 characters where 100 are allowed, a
  // name that fits the pattern but is excluded by hand, and one below the minimum length. The
  // unchanged number of calls shows that they are turned down before any request.
  for (const name of ['my shop', 'x'.repeat(101), '..', '']) {
    expect(await reason(name)).toContain('Use letters')
  }
  expect(github.calls()).toHaveLength(callsBefore)
  expect(await reason('Shop')).toContain('already exists in acme')
  expect(await reason('new')).toBeNull()

  // Only a 404 means that a name is free. A broken connection and a 5xx have to come out as
  // errors, or the user would be told something about the name that nobody has checked.
  github.plan('GET /repos/acme/new', 'break')
  expect(await checkName('acme', 'new')).toMatchObject({ ok: false, error: { code: 'network_error' } })

  github.plan('GET /repos/acme/new', { status: 502 })
  expect(await checkName('acme', 'new')).toMatchObject({ ok: false, error: { code: 'unavailable' } })
  await github.disconnect()
  expect(await reason('new')).toContain('Connect GitHub in Settings')
})

test('reads a long list to its limit, and fails whole when a page is refused', async () => {
  const github = await testGitHub()
  const entry = (id: number) => ({ id, full_name: `acme/r${id}` })
  // The last page is read from the `page` parameter of the "last" link, not from "next" or from
  // the first parameter in the address. It says 120, which `listRepositories` cuts to its limit of
  // 50.
  const headers = { link: '<https://x/?page=2>; rel="next", <https://x/?a=b&page=120>; rel="last"' }
  for (let page = 1; page <= 50; page++) {
    // Page n holds the ids n and n+1, so 2 to 50 each come twice: 100 entries with 49 repeats
    // leave 51. The `{}` lacks the required fields and must be dropped without spoiling its page.
    // The `$` keeps page 1 from matching page 10.
    github.plan(new RegExp(`[&]page=${page}$`), { body: [entry(page), entry(page + 1), {}], headers })
  }
  const listed = await listRepositories()
  expect(listed.ok && listed.data.map(({ id }) => Number(id))).toEqual(
    Array.from({ length: 51 }, (_, index) => index + 1),
  )
  // Page 1 is read alone, since it tells how many follow. Then come batches of five from 2, 7, 12
  // and so on up to 47, where the last one has only the four pages 47 to 50.
  expect(github.calls()).toHaveLength(50)

  // A 403 counts as a rate limit only because no requests remain. There is neither `retry-after`
  // nor a reset time, so the computed wait is negative and the minimum of 60,000 ms applies.
  const limit = {
    status: 403,
    body: { message: 'API rate limit exceeded' },
    headers: { 'x-ratelimit-remaining': '0' },
  }
  github.plan(/&page=1$/, { body: [entry(1)], headers })
  // Page 4 is in the first batch, 2 to 6. Its refusal rejects the whole batch, so the caller gets
  // an error and not a list with a gap.
  github.plan(/&page=4$/, limit)
  expect(await listRepositories()).toEqual({
    ok: false,
    error: { code: 'rate_limited', message: 'API rate limit exceeded', data: { waitMs: 60_000 } },
  })
})

test('takes a pull request from a draft to its merge', async () => {
  const github = await testGitHub()
  const repository = await github.addRepository('acme/shop')
  expect(await findPullRequest('acme/shop', 'phase', 'main')).toEqual({ ok: true, data: null })
  // The branch `phase` doesn't exist yet, so GitHub refuses, and there is no earlier pull request
  // that could be given instead.
  expect(await openPullRequest('acme/shop', PULL)).toMatchObject(refused('Validation Failed'))

  const sha = await repository.commit({ 'a.txt': 'a' }, { branch: 'phase' })
  const opened = await openPullRequest('acme/shop', PULL)
  expect(opened).toMatchObject({
    data: { number: 1, draft: true, state: 'open', headSha: sha, mergeCommitSha: null },
  })
  // Opening the same one again is refused as existing already. `openPullRequest` then looks it up
  // by head and base, and gives number 1.
  expect(await openPullRequest('acme/shop', PULL)).toMatchObject({ data: { number: 1 } })

  await updatePullRequest('acme/shop', 1, { body: 'New words.' })
  expect(repository.pullRequests[0]).toMatchObject({ title: 'Phase 1', body: 'New words.' })
  /** By whom, and what they say. The newest opinion of each counts. */
  const reviews = [
    ['bo', 'APPROVED'],
    ['cy', 'APPROVED'],
    ...Array(100).fill(['bo', 'COMMENTED']),
    ['cy', 'CHANGES_REQUESTED'],
  ]
  repository.pullRequests[0]?.reviews.push(
    ...reviews.map(([login = '', state = '']) => ({ user: { login }, state })),
  )
  // With 103 reviews, the change request from `cy` lies beyond the first page of 100 and replaces
  // the earlier approval. The comments from `bo` are filtered out before the last verdict is
  // taken, so that approval stands.
  expect(await pullRequestReviews('acme/shop', 1)).toEqual({
    ok: true,
    data: { approvals: 1, changesRequested: 1 },
  })
  expect(await pullRequestDiff('acme/shop', 1)).toMatchObject({
    data: expect.stringContaining('+++ b/a.txt'),
  })

  // Without `head`, `sha` is undefined and JSON leaves it out, so GitHub doesn't compare the
  // branch's last commit.
  const merge = (head?: string) =>
    mergePullRequest('acme/shop', 1, { title: 'Merge', message: 'Good.', sha: head })
  expect(await merge()).toMatchObject(refused('GitHub won’t merge PR #1: Pull Request is still a draft'))
  // GraphQL answers this with status 200 and a list of `errors`, so the status alone would make it
  // look like a success.
  expect(await markReadyForReview('nobody’s')).toMatchObject(refused('Could not resolve'))
  expect(await markReadyForReview(opened.ok ? opened.data.nodeId : '')).toMatchObject({ ok: true })
  expect(await merge('0'.repeat(40))).toMatchObject(
    refused('GitHub won’t merge PR #1: Head branch was modified'),
  )
  const merged = await merge(sha)
  // The commit that `mergePullRequest` gave must be the one that is read back. While the pull
  // request was open, `mergeCommitSha` was null.
  expect(await getPullRequest('acme/shop', 1)).toMatchObject({
    data: { state: 'merged', mergeCommitSha: merged.ok && merged.data, changedFiles: 1, headRef: 'phase' },
  })
})

test.each(['<html>Blocked', 'Blocked'])(
  '“%s”, which a proxy answers in GitHub’s place, is no success',
  async page => {
    await testGitHub()
    // A new `Response` is made for each call, because a body can be read only once. Its status is
    // 200, so only the content can give the proxy away.
    const proxy = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(page))
    onTestFinished(() => proxy.mockRestore())
    // Each of these could take the page for good news: a merge without a commit, no GraphQL
    // errors, no pull request, no checks.
    const requests = [
      mergePullRequest('acme/shop', 1, { title: 'Merge', message: '' }),
      markReadyForReview('id'),
      findPullRequest('acme/shop', 'phase', 'main'),
      commitCheckRuns('acme/shop', '0'.repeat(40)),
    ]
    for (const answer of requests) expect(await answer).toMatchObject(refused('answered in its place'))
  },
)

test('opens a ready pull request where drafts aren’t allowed', async () => {
  const github = await testGitHub()
  const repository = await github.addRepository('acme/shop')
  await repository.commit({ 'a.txt': 'a' }, { branch: 'phase' })
  const message = 'Draft pull requests are not supported in this repository.'
  // The plan meets only the first POST. Its message mentions drafts, so `openPullRequest` sends
  // the same request once more with `draft: false`, and that one succeeds.
  github.plan('POST /repos/acme/shop/pulls', { status: 422, body: { message } })
  expect(await openPullRequest('acme/shop', PULL)).toMatchObject({ ok: true, data: { draft: false } })
})

test('follows the checks of a commit, and never takes a missing answer for “no checks”', async () => {
  const github = await testGitHub()
  const repository = await github.addRepository('acme/shop')
  repository.looksUntilDone = 0
  repository.checks.push([
    { name: 'build', conclusion: ['failure', 'success'], log: 'Error: no' },
    { name: 'lint' },
  ])
  const sha = String(await repository.sha('main'))
  const readChecks = () => commitCheckRuns('acme/shop', sha)
  const report = await readChecks()
  const [build] = report.ok ? report.data.runs : []
  expect(build).toMatchObject({ name: 'build', conclusion: 'failure', app: 'github-actions' })
  // The `Z` ends the timestamp that GitHub writes before a log line.
  expect(await jobLog('acme/shop', Number(build?.id))).toMatchObject({
    data: expect.stringContaining('Z Error: no'),
  })
  expect(await jobLog('acme/shop', 1)).toEqual({ ok: true, data: null })

  const runs = await workflowRuns('acme/shop', sha)
  await rerunFailedJobs('acme/shop', Number(runs.ok && runs.data[0]?.id))
  expect(await readChecks()).toMatchObject({ data: { runs: [{ conclusion: 'success' }, { name: 'lint' }] } })

  const checksRequest = `GET /repos/acme/shop/commits/${sha}/check-runs`
  // A refusal by permission still gives a report, but `unseenReason` tells its empty lists from a
  // commit without checks. A 502 fails the whole operation instead.
  github.plan(checksRequest, { status: 403, body: { message: 'Resource not accessible' } })
  expect(await readChecks()).toMatchObject({
    data: { runs: [], statuses: [], unseenReason: expect.any(String) },
  })
  github.plan(checksRequest, { status: 502 })
  expect(await readChecks()).toMatchObject(refused('GitHub answered 502.'))

  const many = await github.addRepository('acme/many')
  // One more than the 100 that GitHub puts on a page at most, so `test 100`, counted from 0, is
  // seen only when a second page is read.
  many.checks.push(Array.from({ length: 101 }, (_, index) => ({ name: `test ${index}` })))
  const all = await commitCheckRuns('acme/many', String(await many.sha('main')))
  expect(all.ok && all.data.runs.at(-1)?.name).toBe('test 100')
})

test('runs a workflow on a tag and finds where it deployed to', async () => {
  const github = await testGitHub()
  const file = 'name: Deploy\non: workflow_dispatch\n'
  const repository = await github.addRepository('acme/shop', { '.github/workflows/deploy.yml': file })
  repository.looksUntilDone = 0

  const sha = String(await repository.sha('main'))
  expect(await ensureTag('acme/shop', 'v1', '0'.repeat(40))).toMatchObject(refused('Object does not exist'))
  // The second round finds the tag in place on the same commit, and must succeed just like the
  // first.
  for (const _ of [1, 2]) expect(await ensureTag('acme/shop', 'v1', sha)).toEqual({ ok: true, data: 'v1' })
  expect(await listWorkflows('acme/shop')).toMatchObject({ data: [{ name: 'Deploy', state: 'active' }] })

  for (const [environment, host] of [
    ['Preview', 'old'],
    ['production', 'new'],
  ] as const) {
    repository.dispatches.push({ deployment: { environment, url: `https://${host}.example//` } })
    expect(await dispatchWorkflow('acme/shop', 'deploy.yml', 'v1')).toMatchObject({ ok: true })
    // One entry is enough: the newest run is the one just dispatched, also in the second round,
    // when an older run exists.
    const runs = await workflowRunsOf('acme/shop', 'deploy.yml', { event: 'workflow_dispatch', perPage: 1 })
    const run = runs.ok ? runs.data[0] : undefined
    expect(run).toMatchObject({
      headSha: sha,
      path: '.github/workflows/deploy.yml',
      event: 'workflow_dispatch',
    })
    expect(await getWorkflowRun('acme/shop', Number(run?.id))).toMatchObject({
      data: { conclusion: 'success' },
    })
  }
  const address = (prefer: string) => deploymentEnvironmentUrl('acme/shop', sha, prefer)
  // No environment is called `test`, yet the answer is the address of `Preview` and not the later
  // one of `production`. The slashes at the end of the stored addresses are gone.
  expect(await address('test')).toEqual({ ok: true, data: 'https://old.example' })
  expect(await address('production')).toEqual({ ok: true, data: 'https://new.example' })
  expect(await address('')).toEqual({ ok: true, data: 'https://new.example' })
})

test.each([
  [422, { message: 'Validation Failed', errors: [{ message: 'It exists.' }] }, 'It exists.'],
  [404, { message: 'Not Found' }, 'Not Found'],
  [500, null, 'GitHub answered 500.'],
  [
    401,
    { message: 'Bad credentials' },
    'GitHub rejected the stored token (revoked or expired). Connect GitHub again.',
  ],
  [
    403,
    {
      message:
        'Although you appear to have the correct authorization, the `acme` organization has enabled OAuth App access restrictions',
    },
    'The acme organization restricts third-party apps. An owner must approve Plovin at https://github.com/settings/',
  ],
])('explains a refusal with status %i and %j', (status, body, message) => {
  // Only the beginning of the address is compared, because its end depends on whether a client ID
  // is set. The first case shows that the detail in `errors` goes before the general `message`.
  expect(explain({ status, body }, 'acme')).toContain(message)
})

/*
 * Tests a deployment by GitHub Actions: choosing the workflow, running it, then testing the
 * published address and settling its DNS. The runs go against a GitHub double, where a test queues
 * beforehand how the next dispatch ends or how a request fails. `selectWorkflow` comes before
 * `runDeployWorkflow` on the same step, and what they find out is read from its plan and log
 * lines. The smoke test asks small local servers instead.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { testGitHub } from '../../git/github/for-tests'
import { Canceled } from '../steps/errors'
import { testSetup, testStep } from '../steps/for-tests'
import { pickWorkflow } from './pick-workflow'
import { actionsDns, actionsSmokeTest, runDeployWorkflow, selectWorkflow } from './steps'

/**
 * A second lasts one millisecond here, so a limit of 90 s is waited out in about 90 ms.
 */
const soon = { secondMs: 1 }

// Each row has the environment, the configured workflow and the expected file. The configured one
// may be a path or a workflow's name, in any case of letters; "gone.yml" matches nothing, so the
// choice is made as if none were configured.
test.each([
  ['test', null, 'preview.yml'],
  ['production', null, 'production.yml'],
  // Chosen for the test environment: production has its own.
  ['production', 'preview.yml', 'production.yml'],
  // No other one deploys.
  ['production', 'production.yml', 'production.yml'],
  ['test', '.github/workflows/Ci.yml', 'ci.yml'],
  ['test', 'deploy production', 'production.yml'],
  ['test', 'gone.yml', 'preview.yml'],
] as const)('deploys to %s with %s by %s', (environment, configured, file) => {
  // The length of the file name serves as the id, since it differs for all four: 6, 14, 11 and 8.
  const workflow = (name: string, file: string, state = 'active') => ({
    id: file.length,
    name,
    state,
    path: `.github/workflows/${file}`,
  })
  const all = [
    workflow('CI', 'ci.yml'),
    workflow('Deploy production', 'production.yml'),
    workflow('Deploy preview', 'preview.yml'),
    workflow('Deploy test', 'test.yml', 'disabled_manually'),
  ]
  expect(pickWorkflow(all, configured, environment)?.path).toBe(`.github/workflows/${file}`)
  // Only the disabled workflow is left, and it isn't picked even where its name fits the
  // environment.
  expect(pickWorkflow(all.slice(3), configured, environment)).toBeNull()
})

async function shop() {
  const github = await testGitHub()
  const repository = await github.addRepository('acme/shop', {
    '.github/workflows/deploy.yml': 'name: Deploy\non: workflow_dispatch\n',
  })
  const step = (sha: string | null, hostname = '') =>
    testStep({
      sha,
      host: null,
      checkout: { path: github.folder, display: '' },
      tools: [],
      setup: testSetup({ hostname }),
    })
  // Each call starts with a new step and plan, so whatever it knows of earlier runs comes from
  // GitHub.
  const deploy = async (sha: string, liveVersion: string | null = null) => {
    const given = { ...step(sha), liveVersion }
    await selectWorkflow(given, soon)
    const result = await runDeployWorkflow(given, soon)
    return { ...given, result }
  }
  return { github, repository, step, deploy }
}

test('a workflow runs the very commit, also when the branch has moved on, and on the way back', async () => {
  const { github, repository, deploy } = await shop()
  const first = await repository.commit({ 'a.txt': '1' })
  // Has to be queued before the deployment that it is for. The slash at the end of the address is
  // gone in the plan.
  repository.dispatches.push({ deployment: { environment: 'Preview', url: 'https://shop-1.example.com/' } })
  const { plan, lines, result } = await deploy(first)
  expect(result).toEqual({ detail: `deploy.yml #1 · ${plan.githubActions?.runUrl}`, used: true })
  expect(plan.githubActions).toMatchObject({ workflow: 'deploy.yml', url: 'https://shop-1.example.com' })
  expect(lines).toContain('info Dispatched deploy.yml on main.')

  // Not being able to read the jobs costs a line in the log, not the deployment.
  github.plan(`GET /repos/acme/shop/commits/${first}/check-runs`, { status: 403 })
  const again = (await deploy(first)).lines.join()
  expect(again).toContain('#1 already succeeded')
  expect(again).toContain('left out any job couldn’t be read')
  // The commit after this one moves the branch on, so `main` no longer leads to the second commit
  // and the workflow has to be dispatched on a tag.
  const second = await repository.commit({ 'a.txt': '2' })
  await repository.commit({ 'a.txt': '3' })
  const tag = `plovin-deploy-${second.slice(0, 7)}`
  // A tag of the right name at the wrong commit stops the deployment instead of being moved. It is
  // deleted below so that the next try can go through.
  await repository.git('tag', tag, first)
  await expect(deploy(second)).rejects.toThrow(`The tag ${tag} stands at another commit.`)
  await repository.git('tag', '--delete', tag)
  // The job names an environment and no address: what GitHub tells then is where its log is.
  repository.dispatches.push({ deployment: { environment: 'test', url: '' }, conclusion: 'skipped' })
  const moved = await deploy(second)
  expect(moved.lines).toContain(`info Dispatched deploy.yml on ${tag}.`)
  expect(moved.plan.githubActions).toMatchObject({ url: null })
  expect(moved.lines.join()).toContain('deploy.yml #2 left out deploy.')
  // Runs on other commits, which a workflow may have for each branch, don't count.
  await deploy(first, 'fffffff')
  expect(repository.runs).toHaveLength(2)
  // With the second commit live, the first one's earlier success is no reason to skip it: it runs
  // again, as the third run.
  await deploy(first, second.slice(0, 7))
  expect(repository.runs.map(({ sha }) => sha)).toEqual([first, second, first])
})

test('a run that fails is told with its log’s address, and the next try starts another', async () => {
  const { github, repository, step, deploy } = await shop()
  const sha = await repository.commit({ 'a.txt': '1' })
  repository.dispatches.push({ conclusion: 'failure' })
  await expect(deploy(sha)).rejects.toMatchObject({
    message: 'Deploy #1 failure.',
    causes: [expect.stringMatching(/^Open https:.*\/actions\/runs\/\d+ for the job log\.$/)],
  })
  const tooMany = { message: 'You have exceeded a secondary rate limit.' }
  const limited = { status: 403, body: tooMany, headers: { 'retry-after': '90' } }
  // Reading a run first breaks off and then meets the limit; the dispatch meets the limit and then
  // loses its answer.
  github.plan(/^GET .*\/actions\/runs\/\d+$/, 'break', limited)
  github.plan(/\/dispatches$/, limited)
  github.plan(/\/dispatches$/, 'lose')
  const { result } = await deploy(sha)
  expect(result.detail).toContain('deploy.yml #2')
  // The failed run and one new one: a dispatch whose answer was lost mustn't be followed by
  // another.
  expect(repository.runs).toHaveLength(2)

  // Killed as soon as it had started one, before GitHub showed that.
  const before = step(await repository.commit({ 'a.txt': '3' }))
  await selectWorkflow(before, soon)
  // The copy is taken when the log tells of the dispatch, so it holds just what had been saved
  // when the step was killed.
  let { plan } = before
  const add = (text: string) => {
    if (!text.startsWith('Dispatched')) return
    plan = structuredClone(before.saved)
    throw new Error('killed')
  }
  await expect(runDeployWorkflow({ ...before, add }, soon)).rejects.toThrow('killed')
  // An empty list stands for GitHub not showing the new run yet. The resumed step has to wait for
  // it instead of dispatching again, so the count stays the same.
  github.plan(/\/runs\?per_page=50$/, { body: { workflow_runs: [] } })
  const count = repository.runs.length
  await runDeployWorkflow({ ...before, plan }, soon)
  expect(repository.runs).toHaveLength(count)

  // The workflow now starts on a push only, so GitHub can't dispatch it for the commit that
  // follows.
  await repository.commit({ '.github/workflows/deploy.yml': 'name: Deploy\non: push\n' })
  const other = await repository.commit({ 'a.txt': '2' })
  await expect(deploy(other)).rejects.toMatchObject({
    causes: [expect.stringMatching(/^The workflow must define .* deploy again/), expect.anything()],
    failure: { toolId: 'github_actions', unreachable: false },
  })
  await expect(deploy('0'.repeat(40))).rejects.toMatchObject({ causes: [expect.stringContaining('push it')] })
  await expect(runDeployWorkflow(step(null))).rejects.toThrow('no commit')
  const stopped = { ...step(sha), signal: AbortSignal.abort() }
  await expect(selectWorkflow(stopped)).rejects.toBeInstanceOf(Canceled)
  // Comes last, since nothing can reach the double afterwards.
  await github.close()
  await expect(selectWorkflow(step(sha), soon)).rejects.toMatchObject({ failure: { unreachable: true } })
})

test('the published address is tested until it answers', async () => {
  const { step } = await shop()
  // The first smoke test uses up 503, 503 and 200, the second gets the 404, and later requests get
  // 200.
  const answers = [503, 503, 200, 404]
  const server = createServer((_, response) => response.writeHead(answers.shift() ?? 200).end())
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const given = step(null)
  await expect(actionsSmokeTest(given, soon)).rejects.toThrow('There’s no URL to test')
  const run = { workflow: 'deploy.yml', workflowId: 1, runId: 1, runUrl: null }
  given.plan.githubActions = { ...run, url }
  expect(await actionsSmokeTest(given, { secondMs: 100 })).toEqual({ detail: 'GET / → 200', used: false })
  // A 404 is final: had it been asked again, the 200 that follows would have let the test pass.
  await expect(actionsSmokeTest(given, soon)).rejects.toMatchObject({
    message: 'GET / answered 404',
    failure: { toolId: null },
  })

  const login = createServer((_, response) => response.writeHead(302, { location: url }).end())
  await new Promise<void>(resolve => login.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void login.close())
  const guarded = `http://127.0.0.1:${(login.address() as AddressInfo).port}`
  given.plan.githubActions = { ...run, url: guarded }
  expect((await actionsSmokeTest(given, soon)).detail).toBe(
    `GET / → 200 from ${url.slice(7)}, where it leads`,
  )
  given.plan.githubActions = { ...run, url }

  expect(await actionsDns(given)).toMatchObject({ skipped: true, detail: expect.stringContaining('No test') })
  const named = step(null, 'shop.example.com')
  expect(await actionsDns(named)).toMatchObject({ detail: expect.stringContaining('is up to your DNS') })
  // The workflow has published at the very hostname of the setup, so no record is left for the
  // user to make.
  named.plan.githubActions = { ...run, url: 'https://shop.example.com' }
  expect(await actionsDns(named)).toMatchObject({ detail: 'shop.example.com is the workflow’s URL' })
})

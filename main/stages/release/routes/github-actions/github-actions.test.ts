/*
 * Takes the GitHub Actions steps through three deployments of one repository: one to the test
 * environment, a release whose first run fails, and a rollback. They share the repository's run
 * numbers, so #1 to #4 tell whether a step started a run or went on with an earlier one. An entry
 * pushed to `dispatches` shapes the next run that is started, so it has to be pushed before the
 * step that starts it.
 */
import { expect, test } from 'vitest'
import { actionsDns, runDeployWorkflow } from '../../../../deploy/github-actions/steps'
import { testSetup } from '../../../../deploy/steps/for-tests'
import { testGitHub } from '../../../../git/github/for-tests'
import { releaseStep } from '../for-tests'
import { selectForRelease } from './steps'

const soon = { secondMs: 1 }
const MANUAL = 'on: workflow_dispatch\n'

test('only a run that the release has started deploys it, and the test environment’s workflow only without another', async () => {
  const github = await testGitHub()
  const repository = await github.addRepository('acme/shop', {
    '.github/workflows/deploy.yml': `name: Deploy\n${MANUAL}`,
  })
  const sha = await repository.commit({ 'a.txt': '1' })
  const setup = testSetup({ hostname: 'shop.example.com', githubActions: { workflow: 'deploy.yml' } })
  const step = (given: Partial<Parameters<typeof releaseStep>[0]> = {}) =>
    releaseStep({ host: null, checkout: { path: github.folder, display: '' }, sha, setup, ...given })
  // This takes run #1, whose Preview address must not turn up in the release's plan below.
  const tested = Object.assign(step(), { environment: 'test' })
  await selectForRelease(tested, soon)
  repository.dispatches.push({ deployment: { environment: 'Preview', url: 'https://preview.example.com' } })
  await runDeployWorkflow(tested, soon)

  const first = step()
  await selectForRelease(first, soon)
  expect(first.lines.join()).toContain('deploy.yml also deploys to the test environment')
  repository.dispatches.push({ conclusion: 'failure' })
  await expect(runDeployWorkflow(first, soon)).rejects.toThrow('Deploy #2 failure.')
  // The failed run #2 isn't taken up again: the second call starts #3, for which no deployment was
  // pushed.
  expect((await runDeployWorkflow(first, soon)).detail).toContain('deploy.yml #3')
  // The production name must not lead to what the tests look at.
  expect(first.plan.githubActions?.url).toBeNull()
  expect(await actionsDns(first)).toMatchObject({ detail: 'No GitHub Deployment URL to point at' })
  // Cut off behind the end of the run.
  expect((await runDeployWorkflow(first, soon)).detail).toContain('deploy.yml #3')

  await repository.commit({ '.github/workflows/live.yml': `name: Production\n${MANUAL}` })
  // The rollback brings the plan of the finished run #3. selectForRelease clears it, otherwise the
  // step could go on with that run instead of starting #4. By now live.yml exists too, so it is
  // chosen over the test environment's deploy.yml.
  const back = step({ mode: 'rollback', plan: { githubActions: first.plan.githubActions } })
  expect(await selectForRelease(back, soon)).toMatchObject({ detail: 'Production · live.yml' })
  repository.dispatches.push({ deployment: { environment: 'prod', url: 'https://live.example.com' } })
  expect((await runDeployWorkflow(back, soon)).detail).toContain('live.yml #4')
  expect(back.plan.githubActions?.url).toBe('https://live.example.com')
})

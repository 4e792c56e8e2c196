// The steps of a deployment by the repository's own workflow on GitHub.

import { github, githubRepo } from '../../git'
import { hostedSmokeTest } from '../checks/hosted-smoke-test'
import { pointAtService } from '../dns/point-at-service'
import { StepError } from '../steps/errors'
import type { StepContext, StepFunction, StepResult } from '../steps/records'
import type { Pace } from '../steps/retry'
import { ask } from './ask'
import { fileOf, pickWorkflow } from './pick-workflow'
import { runWorkflow } from './run-workflow'

const toolId = 'github_actions'

const addressText = ({ environment }: Pick<StepContext, 'environment'>): string =>
  environment === 'test' ? 'the test address' : 'the production address'

/**
 * An empty URL counts as none here: `||` goes on to the repository's name, where `??` would stop
 * at the empty text.
 */
function actionsRepository({ facts }: Pick<StepContext['project'], 'facts'>): string {
  const repository = githubRepo(facts.repositoryUrl || facts.repository || '')
  if (repository) return repository
  const cause = 'The GitHub Actions route deploys a GitHub repository.'
  throw new StepError('This project needs a GitHub repository.', [cause], { toolId })
}

/**
 * Has to come before the run: `runDeployWorkflow` refuses a plan without `githubActions`, and
 * `noteRun` keeps nothing while that is unset.
 */
export async function selectWorkflow(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { project, environment, plan, setup, add } = context
  const repository = actionsRepository(project)
  add(`Listing workflows in ${repository}…`)
  const workflows = await ask(context, () => github.listWorkflows(repository), pace)
  // Null means that no workflow is active at all, as a low score alone rules none out. With only
  // "Deploy" (deploy.yml) and "CI" (ci.yml), production gets "Deploy": that is the test
  // environment's pick with 4 points, and "CI" has 0 where another one needs 3.
  const workflow = pickWorkflow(workflows, setup?.githubActions?.workflow, environment)
  if (!workflow) {
    const causes = [
      'Add a workflow under .github/workflows, then deploy again: a retry takes the same commit.',
      'A deploy workflow should define `on: workflow_dispatch` or already run on this commit.',
    ]
    throw new StepError(`No active workflow in ${repository}.`, causes, { toolId })
  }

  const file = fileOf(workflow)
  // Picks again with the same setup, as the first answer doesn't show whether production has
  // fallen back on the test environment's workflow.
  const testWorkflow =
    environment === 'production' && pickWorkflow(workflows, setup?.githubActions?.workflow, 'test')
  if (testWorkflow && testWorkflow.id === workflow.id) {
    add(`${file} also deploys to the test environment: no other workflow looks like production’s.`, 'warn')
  }

  // The order matters: the nulls are only for a first attempt, what the plan already has replaces
  // them, and the workflow is always the new pick. A retry so keeps a `runId` of 42, by which a
  // release finds the run it has started, and `runsBefore`, without which it could deploy twice.
  plan.githubActions = {
    runId: null,
    runUrl: null,
    url: null,
    ...plan.githubActions,
    workflow: file,
    workflowId: workflow.id,
  }
  await context.savePlan()
  const detail = `${workflow.name} · ${file}`
  add(detail, 'ok')
  return { detail, used: true }
}

export async function runDeployWorkflow(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { project, environment, plan, add } = context
  const { sha, githubActions } = plan
  if (!sha) throw new StepError('There’s no commit to deploy.')
  if (!githubActions) throw new StepError('The workflow isn’t known yet: retry from step 1.')
  const repository = actionsRepository(project)
  const { workflow: file, workflowId } = githubActions
  // The step before this one has noted the id.
  const workflow = { id: workflowId ?? 0, name: file, path: `.github/workflows/${file}` }
  // Comes back only with a run that has succeeded, and throws otherwise. What follows can
  // therefore warn, but no longer judges the run.
  const run = await runWorkflow(context, { repository, workflow, sha }, pace)

  // Null and an empty list differ: null gives a warning that nothing could be read, an empty list
  // says nothing.
  const skipped = await skippedJobs(repository, sha, run.id)
  if (!skipped) {
    add(`Whether ${file} #${run.number} left out any job couldn’t be read.`, 'warn')
  } else if (skipped.length) {
    const names = new Intl.ListFormat('en-GB').format(skipped)
    add(`${file} #${run.number} left out ${names}. If that is what deploys, nothing is new.`, 'warn')
  }

  // Asked for by commit and environment, not by run.
  const url = await ask(context, () => github.deploymentEnvironmentUrl(repository, sha, environment), pace)
  if (url) {
    add(`GitHub Deployment URL: ${url}`, 'ok')
  } else {
    const text = `No GitHub Deployment environment URL on this commit (the smoke test uses ${addressText(context)}, if set).`
    add(text, 'warn')
  }

  // `runWorkflow` has noted the id on its way. The two URLs are new, and replace those of an
  // earlier attempt even when there is none now: the DNS step and the smoke test read `url`.
  githubActions.runId = run.id
  githubActions.runUrl = run.htmlUrl
  githubActions.url = url
  await context.savePlan()
  return { detail: `${file} #${run.number}${run.htmlUrl ? ` · ${run.htmlUrl}` : ''}`, used: true }
}

/**
 * The names of the run's jobs that were skipped. GitHub calls a run a success even when its only job was meant for another
 * branch. Null: the jobs can't be read.
 */
async function skippedJobs(repository: string, sha: string, runId: number): Promise<string[] | null> {
  const report = await github.commitCheckRuns(repository, sha)
  // A report that is known to be incomplete counts as unreadable, since a skipped job could be
  // among what is unseen.
  if (!report.ok || report.data.unseenReason) return null
  // The report covers the whole commit, so the job's URL has to tell which run it belongs to. The
  // closing slash keeps run 42 from matching run 421. A job without a URL is left out.
  return report.data.runs.flatMap(({ name, conclusion, url }) =>
    conclusion === 'skipped' && url?.includes(`/runs/${runId}/`) ? name : [],
  )
}

export async function actionsDns(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { plan, add } = context
  const { hostname } = plan
  const url = plan.githubActions?.url
  // Only the host name is compared and pointed at: scheme, port and path are dropped.
  const target = url ? new URL(url).hostname : null
  if (hostname && target === hostname) {
    add(`${hostname} is already the workflow’s URL.`, 'ok')
    return { skipped: true, detail: `${hostname} is the workflow’s URL` }
  }
  if (hostname && !target && context.tools.includes('cloudflare')) {
    add(
      `The workflow didn’t publish a GitHub Deployment URL: nothing to point ${addressText(context)} at.`,
      'warn',
    )
    return { skipped: true, detail: 'No GitHub Deployment URL to point at' }
  }
  // Without a URL this is still reached when the plan has no hostname or Cloudflare isn't among
  // the tools. The target is then a phrase and not a host name.
  return pointAtService(context, target ?? 'the workflow’s URL', 'GitHub Actions', pace)
}

export async function actionsSmokeTest(context: StepContext, pace: Pace = {}): Promise<StepResult> {
  const { hostname, githubActions } = context.plan
  // The plan's own hostname goes before the workflow's URL, so with both set the test also covers
  // the way through that address.
  const base = hostname ? `https://${hostname}` : githubActions?.url
  if (!base) {
    throw new StepError(
      'There’s no URL to test: the workflow didn’t publish a GitHub Deployment URL and no test address is set.',
      [
        'Have the workflow create a GitHub Deployment with an environment URL, or set a test address in the environment setup.',
      ],
    )
  }
  const causes = () => [
    'The workflow may still be warming the environment.',
    `The GitHub Deployment URL or ${addressText(context)} is wrong.`,
  ]
  return hostedSmokeTest(context, base, { causes, ...pace })
}

/**
 * The run needs what the first step notes, and the last two read the URL that the run leaves in
 * the plan. The wrappers pass no `pace`, so a second lasts its full 1000 ms.
 */
export const ACTIONS_STEPS = {
  github_actions_workflow: context => selectWorkflow(context),
  github_actions_run: context => runDeployWorkflow(context),
  create_dns: context => actionsDns(context),
  smoke_test: context => actionsSmokeTest(context),
} satisfies Record<string, StepFunction>

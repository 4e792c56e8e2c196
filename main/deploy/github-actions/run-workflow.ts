// Deploys a commit by the repository's own workflow: follows the run that GitHub has of it, or starts one.

import { setTimeout as wait } from 'node:timers/promises'
import { github } from '../../git'
import { Canceled, StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import type { Pace } from '../steps/retry'
import { ask, requireAnswer } from './ask'
import { fileOf, type Workflow } from './pick-workflow'

type Run = github.WorkflowRunInfo

/** Seconds between two looks at a run. */
const POLL_S = 4
/** After so many looks, GitHub hasn't started a run. */
const START_POLLS = 15
const RUN_MS = 30 * 60_000
const DISPATCH_CAUSES = [
  'The workflow must define `on: workflow_dispatch` in the commit that is deployed: once it does, deploy again.',
  'Actions may be disabled for this repository.',
]

interface Request {
  /** "owner/name" */
  repository: string
  workflow: Workflow
  sha: string
}

/** Answers the run that has succeeded. */
export async function runWorkflow(context: StepContext, request: Request, pace: Pace = {}): Promise<Run> {
  const isRelease = context.environment === 'production'
  const findRun = isRelease ? runOfDeployment : runOfCommit
  const existing = await findRun(context, request, pace)
  if (existing) await noteRun(context, { run: existing })
  if (existing?.conclusion === 'success') return existing
  const run = existing ?? (await dispatch(context, request, pace))
  return follow(context, request, run, pace)
}

/**
 * For a release: the run that this deployment has started itself, before a retry. Another run of the commit may have deployed it
 * to the test environment, or may be older than the version that is in production now. Null: a new run is needed.
 */
async function runOfDeployment(
  context: StepContext,
  { repository }: Request,
  pace: Pace,
): Promise<Run | null> {
  const { plan, add } = context
  const id = plan.githubActions?.runId
  if (!id) return null
  const run = await ask(context, () => github.getWorkflowRun(repository, id), pace).catch(error => {
    if (error instanceof StepError && !error.failure.unreachable) return null
    throw error
  })
  // Null: it was removed from GitHub.
  if (!run) return null

  const { name, number, status, conclusion } = run
  if (status !== 'completed') {
    add(`Waiting for ${name} #${number}, which this release has started…`)
  } else if (conclusion === 'success') {
    add(`${name} #${number} has already succeeded.`, 'ok')
  } else {
    add(`${name} #${number} ${conclusion ?? status}: dispatching again.`)
    return null
  }
  return run
}

/** For the test environment: any run of the commit that goes on or has succeeded. Null: a new run is needed. */
async function runOfCommit(context: StepContext, request: Request, pace: Pace): Promise<Run | null> {
  const { repository, workflow, sha } = request
  const { liveVersion, add } = context
  const file = fileOf(workflow)
  const version = sha.slice(0, 7)
  const newestFirst = await ask(context, () => github.workflowRunsOf(repository, file, { perPage: 50 }), pace)
  const runsOfCommit = newestFirst.filter(run => run.headSha === sha)
  const run = runsOfCommit.find(({ status }) => status !== 'completed') ?? runsOfCommit[0]
  if (!run) {
    add(`No run of ${file} on ${version} yet.`)
    return null
  }
  if (run.status !== 'completed') {
    add(`Waiting for ${file} run #${run.number} (already on ${version})…`)
    return run
  }

  const hasSucceeded = ({ conclusion }: Run) => conclusion === 'success'
  if (!hasSucceeded(run)) {
    add(`${file} run #${run.number} ${run.conclusion ?? run.status}: dispatching again.`)
    return null
  }
  // On the way back to an earlier version, the old run of that one says nothing about what is there now.
  const liveRun =
    liveVersion && newestFirst.find(one => hasSucceeded(one) && one.headSha?.startsWith(liveVersion))
  if (liveRun && newestFirst.indexOf(liveRun) < newestFirst.indexOf(run)) {
    add(`${file} has deployed ${liveVersion} since run #${run.number}: dispatching again.`)
    return null
  }
  add(`${file} run #${run.number} already succeeded on ${version}.`, 'ok')
  return run
}

/** Starts a run of the workflow on the commit, and answers it. GitHub itself doesn't say which run a start has made. */
async function dispatch(context: StepContext, request: Request, pace: Pace): Promise<Run> {
  const { repository, workflow, sha } = request
  const { plan, signal, add } = context
  const file = fileOf(workflow)
  const listRuns = () =>
    ask(
      context,
      () => github.workflowRunsOf(repository, file, { headSha: sha, event: 'workflow_dispatch' }),
      pace,
    )
  // The plan has these when the application has ended after a start, and before the new run was seen.
  const runsBeforeCrash = plan.githubActions?.runsBefore
  const startedBefore =
    runsBeforeCrash && (await waitForNewRun(context, file, listRuns, runsBeforeCrash, pace))
  await noteRun(context, { run: startedBefore })
  if (startedBefore) return startedBefore

  const runsBefore = (await listRuns()).map(({ id }) => id)
  const ref = await refFor(context, request, pace)
  throwIfCanceled(signal)
  await noteRun(context, { runsBefore })
  const start = () => github.dispatchWorkflow(repository, file, ref)
  /** The error of a start that got no answer. GitHub may have started the run all the same. */
  const lostAnswer = await requireAnswer(context, start, pace, DISPATCH_CAUSES).then(
    () => null,
    async (error: unknown) => {
      if (error instanceof StepError && error.failure.unreachable) return error
      // GitHub has refused, so there is no run to look for.
      await noteRun(context, {})
      throw error
    },
  )
  add(
    lostAnswer
      ? `Error: ${lostAnswer.message} Looking whether it has started ${file}.`
      : `Dispatched ${file} on ${ref}.`,
  )

  const run = await waitForNewRun(context, file, listRuns, runsBefore, pace)
  await noteRun(context, { run })
  if (run) return run
  throw lostAnswer ?? new StepError(`GitHub didn’t start ${file} after dispatch.`, DISPATCH_CAUSES)
}

/**
 * Notes in the plan which run the deployment has. `runsBefore` are the ids of the runs from before a start. They are noted as
 * long as it isn't known whether that has made a run: to start one again could deploy twice.
 */
async function noteRun(
  { plan, savePlan }: StepContext,
  { runsBefore, run }: { runsBefore?: number[]; run?: Run | undefined },
): Promise<void> {
  const { githubActions } = plan
  if (!githubActions) return
  const runId = run?.id ?? githubActions.runId
  if (githubActions.runsBefore === runsBefore && githubActions.runId === runId) return

  githubActions.runsBefore = runsBefore
  githubActions.runId = runId
  await savePlan()
}

/** Waits until GitHub shows a run that isn't among those from before. Undefined: it hasn't started one. */
async function waitForNewRun(
  { signal, activity }: StepContext,
  file: string,
  listRuns: () => Promise<Run[]>,
  runsBefore: readonly number[],
  { secondMs = 1000 }: Pace,
): Promise<Run | undefined> {
  for (let poll = 0; poll < START_POLLS; poll++) {
    activity(`Waiting for GitHub to start ${file}…`)
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {})
    const run = (await listRuns()).find(({ id }) => !runsBefore.includes(id))
    if (run) return run
  }
  return undefined
}

/**
 * The branch or tag to start the workflow on: GitHub takes no commit. A branch will do only as long as the commit is its latest.
 */
async function refFor(context: StepContext, { repository, sha }: Request, pace: Pace): Promise<string> {
  const { project, add } = context
  const { branch } = project.facts
  if (branch && (await ask(context, () => github.isTip(repository, branch, sha), pace))) {
    add(`Dispatching on branch ${branch} (this commit is its latest).`)
    return branch
  }

  const version = sha.slice(0, 7)
  const makeTag = () => github.ensureTag(repository, `plovin-deploy-${version}`, sha)
  const tag = await requireAnswer(context, makeTag, pace, [
    'GitHub doesn’t have the commit yet: push it, then retry.',
  ])
  // A tag that was there before may stand at any commit.
  if (!(await ask(context, () => github.isTip(repository, tag, sha), pace))) {
    throw new StepError(`The tag ${tag} stands at another commit.`, [
      `Remove it from ${repository}, then retry: the workflow would deploy other code.`,
    ])
  }
  add(`Tagged ${tag} at ${version} so the workflow runs this commit.`)
  return tag
}

/** Waits for the end of a run, and throws unless it succeeds. */
async function follow(context: StepContext, { repository }: Request, { id }: Run, pace: Pace): Promise<Run> {
  const { signal, add, activity } = context
  const { secondMs = 1000 } = pace
  const deadline = performance.now() + RUN_MS
  let lastLine = ''
  while (performance.now() < deadline) {
    const run = await ask(context, () => github.getWorkflowRun(repository, id), pace)
    const { name, number, status, conclusion, htmlUrl } = run
    const line = conclusion ? `#${number} ${status} · ${conclusion}` : `#${number} ${status}`
    if (line !== lastLine) add(htmlUrl ? `${line} · ${htmlUrl}` : line)
    lastLine = line
    activity(`${name} #${number}: ${status}…`)
    if (conclusion === 'success') return run
    if (status === 'completed') {
      throw new StepError(`${name} #${number} ${conclusion ?? 'failed'}.`, [
        `Open ${htmlUrl ?? 'the workflow run on GitHub'} for the job log.`,
      ])
    }
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {
      add(`${name} #${number} goes on at GitHub${htmlUrl ? `: stop it there (${htmlUrl})` : ''}.`, 'warn')
      throw new Canceled()
    })
  }
  throw new StepError('The workflow is still running after 30 minutes.', [
    'Open the run on GitHub, or retry once it has finished.',
  ])
}

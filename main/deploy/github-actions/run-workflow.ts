// Deploys a commit by the repository's own workflow: follows the run that GitHub has of it, or starts one.

import { setTimeout as wait } from 'node:timers/promises'
import { github } from '../../git'
import { Canceled, StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import type { Pace } from '../steps/retry'
import { ask, must } from './ask'
import { fileOf, type Workflow } from './pick-workflow'

type Run = github.WorkflowRunInfo

const POLL_S = 4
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

/** The run that has succeeded. */
export async function runWorkflow(context: StepContext, request: Request, pace: Pace = {}): Promise<Run> {
  const isRelease = context.environment === 'production'
  const existing = await (isRelease ? ownRun : existingRun)(context, request, pace)
  if (existing) await expectRun(context, undefined, existing)
  if (existing?.conclusion === 'success') return existing
  return follow(context, request, existing ?? (await dispatch(context, request, pace)), pace)
}

/**
 * The one that this deployment has started before. What else has run on the commit may have deployed it to the test environment, or
 * an earlier version since.
 */
async function ownRun(context: StepContext, { repository }: Request, pace: Pace): Promise<Run | null> {
  const { plan, add } = context
  const id = plan.githubActions?.runId
  if (!id) return null
  const run = await ask(context, () => github.getWorkflowRun(repository, id), pace).catch(error => {
    if (error instanceof StepError && !error.failure.unreachable) return null
    throw error
  })
  // The run was removed from GitHub.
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

/** Null: the commit needs a new one. */
async function existingRun(context: StepContext, request: Request, pace: Pace): Promise<Run | null> {
  const { repository, workflow, sha } = request
  const { liveVersion, add } = context
  const file = fileOf(workflow)
  const version = sha.slice(0, 7)
  const all = await ask(context, () => github.workflowRunsOf(repository, file, { perPage: 50 }), pace)
  const own = all.filter(run => run.headSha === sha)
  const succeeded = (run: Run) => run.conclusion === 'success'
  const run = own.find(({ status }) => status !== 'completed') ?? own[0]
  const live = liveVersion && all.find(one => succeeded(one) && one.headSha?.startsWith(liveVersion))
  if (!run) {
    add(`No run of ${file} on ${version} yet.`)
  } else if (run.status !== 'completed') {
    add(`Waiting for ${file} run #${run.number} (already on ${version})…`)
    return run
  } else if (!succeeded(run)) {
    add(`${file} run #${run.number} ${run.conclusion ?? run.status}: dispatching again.`)
  } else if (live && all.indexOf(live) < all.indexOf(run)) {
    // On the way back to an earlier version, its old run says nothing about what is there now.
    add(`${file} has deployed ${liveVersion} since run #${run.number}: dispatching again.`)
  } else {
    add(`${file} run #${run.number} already succeeded on ${version}.`, 'ok')
    return run
  }
  return null
}

async function dispatch(context: StepContext, request: Request, pace: Pace): Promise<Run> {
  const { repository, workflow, sha } = request
  const { plan, signal, add } = context
  const file = fileOf(workflow)
  const runs = () =>
    ask(
      context,
      () => github.workflowRunsOf(repository, file, { headSha: sha, event: 'workflow_dispatch' }),
      pace,
    )
  // The application has ended in the middle of it.
  const before = plan.githubActions?.runsBefore
  const started = before && (await newRun(context, file, runs, before, pace))
  await expectRun(context, undefined, started)
  if (started) return started

  const known = (await runs()).map(({ id }) => id)
  const ref = await refFor(context, request, pace)
  throwIfCanceled(signal)
  await expectRun(context, known)
  const start = () => github.dispatchWorkflow(repository, file, ref)
  const lost = await must(context, start, pace, DISPATCH_CAUSES).then(
    () => null,
    async (error: unknown) => {
      if (error instanceof StepError && error.failure.unreachable) return error
      await expectRun(context, undefined)
      throw error
    },
  )
  add(
    lost ? `Error: ${lost.message} Looking whether it has started ${file}.` : `Dispatched ${file} on ${ref}.`,
  )
  const run = await newRun(context, file, runs, known, pace)
  await expectRun(context, undefined, run)
  if (run) return run
  throw lost ?? new StepError(`GitHub didn’t start ${file} after dispatch.`, DISPATCH_CAUSES)
}

/** Noted for as long as it isn't known whether a run was started: to ask for it again could deploy twice. */
async function expectRun(
  { plan, savePlan }: StepContext,
  runsBefore: number[] | undefined,
  started?: Run,
): Promise<void> {
  const { githubActions } = plan
  if (!githubActions) return
  const runId = started?.id ?? githubActions.runId
  if (githubActions.runsBefore === runsBefore && githubActions.runId === runId) return

  githubActions.runsBefore = runsBefore
  githubActions.runId = runId
  await savePlan()
}

/** GitHub takes a moment to show it. */
async function newRun(
  { signal, activity }: StepContext,
  file: string,
  runs: () => Promise<Run[]>,
  known: readonly number[],
  { secondMs = 1000 }: Pace,
): Promise<Run | undefined> {
  for (let poll = 0; poll < START_POLLS; poll++) {
    activity(`Waiting for GitHub to start ${file}…`)
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {})
    const run = (await runs()).find(({ id }) => !known.includes(id))
    if (run) return run
  }
  return undefined
}

/** A branch stands for the commit only as long as nobody has pushed to it. */
async function refFor(context: StepContext, { repository, sha }: Request, pace: Pace): Promise<string> {
  const { project, add } = context
  const { branch } = project.facts
  if (branch && (await ask(context, () => github.isTip(repository, branch, sha), pace))) {
    add(`Dispatching on branch ${branch} (this commit is its latest).`)
    return branch
  }
  const version = sha.slice(0, 7)
  const makeTag = () => github.ensureTag(repository, `plovin-deploy-${version}`, sha)
  const tag = await must(context, makeTag, pace, ['GitHub doesn’t have the commit yet: push it, then retry.'])
  // One that was there before may stand anywhere.
  if (!(await ask(context, () => github.isTip(repository, tag, sha), pace))) {
    throw new StepError(`The tag ${tag} stands at another commit.`, [
      `Remove it from ${repository}, then retry: the workflow would deploy other code.`,
    ])
  }
  add(`Tagged ${tag} at ${version} so the workflow runs this commit.`)
  return tag
}

async function follow(context: StepContext, { repository }: Request, { id }: Run, pace: Pace): Promise<Run> {
  const { signal, add, activity } = context
  const { secondMs = 1000 } = pace
  const end = performance.now() + RUN_MS
  let told = ''
  while (performance.now() < end) {
    const run = await ask(context, () => github.getWorkflowRun(repository, id), pace)
    const { name, number, status, conclusion, htmlUrl } = run
    const line = `#${number} ${status}${conclusion ? ` · ${conclusion}` : ''}`
    if (line !== told) add(line + (htmlUrl ? ` · ${htmlUrl}` : ''))
    told = line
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

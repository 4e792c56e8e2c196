// Deploys a commit by the repository's own workflow: follows the run that GitHub has of it, or starts one.

import { setTimeout as wait } from 'node:timers/promises'
import { github } from '../../git'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { ask, must, type Pace } from './ask'
import { fileOf, type Workflow } from './pick-workflow'

type Run = github.WorkflowRunInfo

const POLL_S = 4
const START_POLLS = 15
const RUN_MS = 30 * 60_000
const DISPATCH_CAUSES = [
  'The workflow must define `on: workflow_dispatch`.',
  'Actions may be disabled for this repository.',
]

export interface Request {
  /** "owner/name" */
  repository: string
  workflow: Workflow
  sha: string
}

/** The run that has succeeded. */
export async function runWorkflow(context: StepContext, request: Request, pace: Pace = {}): Promise<Run> {
  const existing = await existingRun(context, request, pace)
  if (existing?.conclusion === 'success') return existing
  return follow(context, request, existing ?? (await dispatch(context, request, pace)), pace)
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
  if (!run) add(`No run of ${file} on ${version} yet.`)
  else if (run.status !== 'completed') {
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
  const { signal, add, activity } = context
  const { secondMs = 1000 } = pace
  const file = fileOf(workflow)
  const dispatched = () =>
    ask(
      context,
      () => github.workflowRunsOf(repository, file, { headSha: sha, event: 'workflow_dispatch' }),
      pace,
    )
  const known = new Set((await dispatched()).map(({ id }) => id))
  const ref = await refFor(context, request, pace)
  throwIfCanceled(signal)
  // Without an answer, it may have been done all the same: to ask again could deploy twice.
  const lost = await must(github.dispatchWorkflow(repository, file, ref), DISPATCH_CAUSES).then(
    () => null,
    (error: StepError) => {
      if (error.failure.unreachable) return error
      throw error
    },
  )
  add(
    lost ? `Error: ${lost.message} Looking whether it has started ${file}.` : `Dispatched ${file} on ${ref}.`,
  )
  for (let poll = 0; poll < START_POLLS; poll++) {
    activity(`Waiting for GitHub to start ${file}…`)
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {})
    const run = (await dispatched()).find(({ id, headSha }) => !known.has(id) && headSha === sha)
    if (run) return run
  }
  throw lost ?? new StepError(`GitHub didn’t start ${file} after dispatch.`, DISPATCH_CAUSES)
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
  const tag = await must(github.ensureTag(repository, `plovin-deploy-${version}`, sha), [
    'GitHub doesn’t have the commit yet: push it, then retry.',
  ])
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
    await wait(POLL_S * secondMs, undefined, { signal }).catch(() => {})
  }
  throw new StepError('The workflow is still running after 30 minutes.', [
    'Open the run on GitHub, or retry once it has finished.',
  ])
}

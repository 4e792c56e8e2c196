// Checks, workflow runs and deployments of the GitHub double. No workflow really runs: a test plans how each job ends
// and what its log says. A run goes on each time that somebody looks at it, never by the clock: first it is queued,
// then in progress, then completed.

import { Refused } from './pull-requests'
import { nextId, type Repository } from './repository'

export interface PlannedCheck {
  name: string
  /** "success" when not given. A list has one for each attempt, and its last one is for all that follow. */
  conclusion?: string | string[]
  log?: string
  /** Who has made the check: "github-actions" when not given. */
  app?: string
  output?: { title?: string; summary?: string; text?: string }
}

export interface PlannedRun extends Omit<PlannedCheck, 'name'> {
  /** What a successful run publishes. */
  deployment?: { environment: string; url: string }
}

export interface Deployment {
  id: number
  sha: string
  environment: string
  url: string
}

interface Workflow {
  id: number
  name: string
  path: string
}

/** One attempt at a check. */
interface Job {
  id: number
  check: PlannedCheck
  /** How it ends, which nobody is told before the run has ended. */
  conclusion: string
}

export interface WorkflowRun {
  id: number
  number: number
  workflow: Workflow
  event: string
  sha: string
  createdAt: string
  attempt: number
  /** How often it was looked at in this attempt. */
  looks: number
  jobs: Job[]
  /** What it still has to publish when it succeeds. */
  deployment?: PlannedRun['deployment']
}

/** The workflow files of the default branch. Those with `startsByHand` run only when somebody starts them. */
export async function workflowsOf(repository: Repository): Promise<(Workflow & { startsByHand: boolean })[]> {
  const { defaultBranch } = repository
  const folder = `${defaultBranch}:.github/workflows`
  const files = (await repository.git('ls-tree', '--name-only', folder).catch(() => ''))
    .split('\n')
    .filter(Boolean)
  return Promise.all(
    files.map(async (file, at) => {
      const text = await repository.git('cat-file', '-p', `${folder}/${file}`)
      const path = `.github/workflows/${file}`
      const name = /^name:\s*(.+)$/m.exec(text)?.[1]?.replace(/^(['"])(.*)\1$/, '$2')
      return {
        id: repository.id * 100 + at,
        name: name ?? path,
        path,
        startsByHand: text.includes('workflow_dispatch'),
      }
    }),
  )
}

/** The runs of a commit, the newest first. The first look at a commit starts its planned checks. */
export async function runsOf(repository: Repository, sha: string): Promise<WorkflowRun[]> {
  const { checkStarts, runs } = repository
  // The application asks for checks and for runs at the same time: both wait for the same start.
  const start = checkStarts.get(sha) ?? startChecks(repository, sha)
  checkStarts.set(sha, start)
  if (!(await start)) checkStarts.delete(sha)
  return runs.filter(run => run.sha === sha)
}

/** Answers false when no checks are planned yet: the next look tries again. */
async function startChecks(repository: Repository, sha: string): Promise<boolean> {
  const { checks } = repository
  const planned = (checks.length > 1 ? checks.shift() : checks[0]) ?? []
  const automatic = (await workflowsOf(repository)).find(({ startsByHand }) => !startsByHand)
  const workflow = automatic ?? { id: repository.id * 100 + 99, name: 'CI', path: '.github/workflows/ci.yml' }
  if (planned.length) startRun(repository, { workflow, event: 'push', sha }, planned)
  return planned.length > 0
}

function startRun(
  repository: Repository,
  about: Pick<WorkflowRun, 'workflow' | 'event' | 'sha' | 'deployment'>,
  checks: PlannedCheck[],
): void {
  const run: WorkflowRun = {
    ...about,
    id: nextId(),
    number: repository.runs.length + 1,
    createdAt: new Date().toISOString(),
    attempt: 1,
    looks: 0,
    jobs: checks.map(check => newJob(check, 1)),
  }
  repository.runs.unshift(run)
}

function newJob(check: PlannedCheck, attempt: number): Job {
  const conclusions = [check.conclusion ?? 'success'].flat()
  return { id: nextId(), check, conclusion: conclusions[attempt - 1] ?? conclusions.at(-1) ?? 'success' }
}

/** Starts a workflow by hand. `file` is its file's name or its id, `ref` a branch or a tag. */
export async function dispatch(repository: Repository, file: string, ref: string): Promise<void> {
  const workflows = await workflowsOf(repository)
  const workflow = workflows.find(({ id, path }) => String(id) === file || path.endsWith(`/${file}`))
  if (!workflow) throw new Refused(404, 'Not Found')
  if (!workflow.startsByHand) throw new Refused(422, "Workflow does not have 'workflow_dispatch' trigger")
  const sha = (await repository.sha(`refs/heads/${ref}`)) ?? (await repository.sha(`refs/tags/${ref}`))
  if (!sha) throw new Refused(422, `No ref found for: ${ref}`)
  const { deployment, ...check } = repository.dispatches.shift() ?? {}
  startRun(repository, { workflow, event: 'workflow_dispatch', sha, deployment }, [
    { ...check, name: 'deploy' },
  ])
}

/** Only the failed jobs run again, as new ones. */
export function rerunFailed(run: WorkflowRun): void {
  if (conclusionOf(run) === 'success') {
    throw new Refused(403, 'The workflow run containing this job has no failed jobs')
  }
  run.attempt++
  run.looks = 0
  run.jobs = run.jobs.map(job => (isFine(job.conclusion) ? job : newJob(job.check, run.attempt)))
}

/** The run goes one step on. Once it has succeeded, it publishes its deployment. */
export function lookAt(repository: Repository, run: WorkflowRun): void {
  run.looks++
  const hasSucceeded = statusOf(repository, run) === 'completed' && conclusionOf(run) === 'success'
  if (!hasSucceeded || !run.deployment) return
  repository.deployments.unshift({ id: nextId(), sha: run.sha, ...run.deployment })
  run.deployment = undefined
}

function statusOf({ looksUntilDone }: Repository, { looks }: WorkflowRun): string {
  if (looks > looksUntilDone) return 'completed'
  return looks > 1 ? 'in_progress' : 'queued'
}

/** Only other conclusions make a run fail. */
const isFine = (conclusion: string) => ['success', 'skipped', 'neutral'].includes(conclusion)

const conclusionOf = ({ jobs }: WorkflowRun) =>
  jobs.find(({ conclusion }) => !isFine(conclusion))?.conclusion ?? 'success'

const webPageOf = (repository: Repository, { id }: WorkflowRun) =>
  `https://github.com/${repository.fullName}/actions/runs/${id}`

export function describeRun(repository: Repository, run: WorkflowRun) {
  const status = statusOf(repository, run)
  return {
    id: run.id,
    run_number: run.number,
    run_attempt: run.attempt,
    name: run.workflow.name,
    status,
    conclusion: status === 'completed' ? conclusionOf(run) : null,
    created_at: run.createdAt,
    run_started_at: run.createdAt,
    updated_at: new Date().toISOString(),
    html_url: webPageOf(repository, run),
    path: run.workflow.path,
    workflow_id: run.workflow.id,
    event: run.event,
    head_sha: run.sha,
  }
}

export function describeChecks(repository: Repository, run: WorkflowRun) {
  const status = statusOf(repository, run)
  const isCompleted = status === 'completed'
  return run.jobs.map(({ id, check, conclusion }) => ({
    id,
    name: check.name,
    status,
    conclusion: isCompleted ? conclusion : null,
    started_at: status === 'queued' ? null : run.createdAt,
    completed_at: isCompleted ? new Date().toISOString() : null,
    html_url: `${webPageOf(repository, run)}/job/${id}`,
    app: { slug: check.app ?? 'github-actions' },
    output: { title: null, summary: null, text: null, ...check.output },
  }))
}

/** With a time before each line, as GitHub has it. Null when there is no such job. */
export function jobLog(repository: Repository, id: number): string | null {
  const job = repository.runs.flatMap(run => run.jobs).find(job => job.id === id)
  if (!job) return null
  const lines = (job.check.log ?? `${job.check.name}: ${job.conclusion}`).split('\n')
  return lines
    .map((line, at) => `2026-03-02T10:00:${String(at % 60).padStart(2, '0')}.1234567Z ${line}\n`)
    .join('')
}

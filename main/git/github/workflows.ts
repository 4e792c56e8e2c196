// Lists and starts the workflows of a repository on GitHub Actions, and reads how their runs went. Requests
// name the repository's owner for the sentence about a refusal: it may be an organization that has to allow the access.

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { path } from '../../session'
import { count, listOf, maybeText, readAs, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { explain, refusal, request, requestOrThrow } from './request'

export interface Workflow {
  id: number
  name: string
  path: string
  state: string
}

export interface WorkflowRunInfo {
  id: number
  number: number
  name: string
  status: string
  conclusion: string | null
  startedAt: string | null
  updatedAt: string | null
  htmlUrl: string | null
  /** The path of the workflow's file. */
  path: string | null
  workflowId: number | null
  event: string | null
  createdAt: string | null
  headSha: string | null
}

const WorkflowFile = z.object({
  id: z.number(),
  name: text('workflow'),
  path: z.string(),
  state: text('active'),
})

const Run = z
  .object({
    id: z.number(),
    run_number: count,
    name: text('workflow'),
    status: text(''),
    conclusion: maybeText,
    run_started_at: maybeText,
    created_at: maybeText,
    updated_at: maybeText,
    html_url: maybeText,
    path: maybeText,
    workflow_id: z.number().nullable().catch(null),
    event: maybeText,
    head_sha: maybeText,
  })
  .transform(
    (run): WorkflowRunInfo => ({
      id: run.id,
      number: run.run_number,
      name: run.name,
      status: run.status,
      conclusion: run.conclusion,
      startedAt: run.run_started_at ?? run.created_at,
      updatedAt: run.updated_at,
      htmlUrl: run.html_url,
      path: run.path?.split('@', 1)[0] || null,
      workflowId: run.workflow_id,
      event: run.event,
      createdAt: run.created_at,
      headSha: run.head_sha,
    }),
  )

const runsIn = (body: unknown) => listOf(Run, (body as { workflow_runs?: unknown } | null)?.workflow_runs)

export const listWorkflows = operation(async (repository: string): Promise<Workflow[]> => {
  const { repo, owner } = repoPath(repository)
  const { body } = await requestOrThrow('GET', `${repo}/actions/workflows?per_page=100`, { owner })
  const workflows = listOf(WorkflowFile, (body as { workflows?: unknown } | null)?.workflows)
  // GitHub has workflows of its own, which have no file in the repository.
  return workflows.filter(workflow => !workflow.path.startsWith('dynamic/'))
})

/** Starts a workflow on the branch or tag `ref`. `workflow` is its id or the name of its file. */
export const dispatchWorkflow = operation(
  async (repository: string, workflow: string | number, ref: string): Promise<void> => {
    const { repo, owner } = repoPath(repository)
    await requestOrThrow('POST', repo + path`/actions/workflows/${workflow}/dispatches`, {
      body: { ref },
      owner,
    })
  },
)

/** The runs for a commit, the newest first. None when this account can't see them. */
export const workflowRuns = operation(async (repository: string, sha: string): Promise<WorkflowRunInfo[]> => {
  const { repo } = repoPath(repository)
  const answer = await request('GET', `${repo}/actions/runs?head_sha=${encodeURIComponent(sha)}&per_page=30`)
  if (answer.ok) return runsIn(answer.body)
  const refused = refusal(answer)
  // GitHub is away or asked too often: that says nothing of what the account can see.
  if (mayPass(refused)) throw refused
  return []
})

/** The runs of one workflow, the newest first. */
export const workflowRunsOf = operation(
  async (
    repository: string,
    workflow: string | number,
    { perPage = 20, headSha, event }: { perPage?: number; headSha?: string; event?: string } = {},
  ): Promise<WorkflowRunInfo[]> => {
    const { repo, owner } = repoPath(repository)
    const query = new URLSearchParams({
      per_page: String(perPage),
      ...(headSha && { head_sha: headSha }),
      ...(event && { event }),
    })
    const runs = repo + path`/actions/workflows/${workflow}/runs`
    const { body } = await requestOrThrow('GET', `${runs}?${query}`, { owner })
    return runsIn(body)
  },
)

export const getWorkflowRun = operation(
  async (repository: string, runId: number): Promise<WorkflowRunInfo> => {
    const { repo, owner } = repoPath(repository)
    return readAs(Run, (await requestOrThrow('GET', `${repo}/actions/runs/${runId}`, { owner })).body)
  },
)

export const rerunFailedJobs = operation(async (repository: string, runId: number): Promise<void> => {
  const { repo, owner } = repoPath(repository)
  await requestOrThrow('POST', `${repo}/actions/runs/${runId}/rerun-failed-jobs`, { owner })
})

/** The log of a job. Null: GitHub doesn't give it, as when the job has none, or an old one was deleted. */
export const jobLog = operation(async (repository: string, jobId: number): Promise<string | null> => {
  const log = `${repoPath(repository).repo}/actions/jobs/${jobId}/logs`
  const answer = await request('GET', log, { isText: true })
  return answer.ok ? answer.text : null
})

/** Makes a tag for the commit, and gives its name. A tag of that name that exists already stays as it is. */
export const ensureTag = operation(async (repository: string, name: string, sha: string): Promise<string> => {
  const { repo, owner } = repoPath(repository)
  const options = { body: { ref: `refs/tags/${name}`, sha }, owner }
  const answer = await request('POST', `${repo}/git/refs`, options)
  // The text decides, since GitHub answers 422 also when it doesn't have the commit.
  const alreadyExists = answer.status === 422 && /already exists/i.test(explain(answer))
  if (!answer.ok && !alreadyExists) throw refusal(answer, owner)
  return name
})

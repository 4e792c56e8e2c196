// GitHub Actions: the workflows of a repository, running them, and what came of it.

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { path } from '../../session'
import { count, listOf, maybeText, readAs, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { explain, must, refusal, request } from './request'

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
  /** The workflow's file. */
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
  const { body } = await must('GET', `${repo}/actions/workflows?per_page=100`, { owner })
  const workflows = listOf(WorkflowFile, (body as { workflows?: unknown } | null)?.workflows)
  // GitHub's own have no file in the repository.
  return workflows.filter(workflow => !workflow.path.startsWith('dynamic/'))
})

/** `workflow` is its id or its file's name. */
export const dispatchWorkflow = operation(
  async (repository: string, workflow: string | number, ref: string): Promise<void> => {
    const { repo, owner } = repoPath(repository)
    await must('POST', repo + path`/actions/workflows/${workflow}/dispatches`, { body: { ref }, owner })
  },
)

/** Those of a commit, the newest first. None when GitHub doesn't show them. */
export const workflowRuns = operation(async (repository: string, sha: string): Promise<WorkflowRunInfo[]> => {
  const { repo } = repoPath(repository)
  const answer = await request('GET', `${repo}/actions/runs?head_sha=${encodeURIComponent(sha)}&per_page=30`)
  if (answer.ok) return runsIn(answer.body)
  const refused = refusal(answer)
  if (mayPass(refused)) throw refused
  return []
})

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
    const { body } = await must('GET', `${repo}${path`/actions/workflows/${workflow}/runs`}?${query}`, {
      owner,
    })
    return runsIn(body)
  },
)

export const getWorkflowRun = operation(
  async (repository: string, runId: number): Promise<WorkflowRunInfo> => {
    const { repo, owner } = repoPath(repository)
    return readAs(Run, (await must('GET', `${repo}/actions/runs/${runId}`, { owner })).body)
  },
)

export const rerunFailedJobs = operation(async (repository: string, runId: number): Promise<void> => {
  const { repo, owner } = repoPath(repository)
  await must('POST', `${repo}/actions/runs/${runId}/rerun-failed-jobs`, { owner })
})

/** Null when there is none, or none anymore. */
export const jobLog = operation(async (repository: string, jobId: number): Promise<string | null> => {
  const log = `${repoPath(repository).repo}/actions/jobs/${jobId}/logs`
  const answer = await request('GET', log, { isText: true })
  return answer.ok ? answer.text : null
})

/** Answers the name. A tag that exists already counts, whatever it stands at. */
export const ensureTag = operation(async (repository: string, name: string, sha: string): Promise<string> => {
  const { repo, owner } = repoPath(repository)
  const options = { body: { ref: `refs/tags/${name}`, sha }, owner }
  const answer = await request('POST', `${repo}/git/refs`, options)
  // The same status says that GitHub doesn't have the commit.
  const isThere = answer.status === 422 && /already exists/i.test(explain(answer))
  if (!answer.ok && !isThere) throw refusal(answer, owner)
  return name
})

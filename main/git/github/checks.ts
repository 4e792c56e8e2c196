// What GitHub and the services connected to it say about a commit: checks, and the older commit statuses.

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { path } from '../../session'
import { listOf, maybeText, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { type GitHubAnswer, lastPage, must, refusal, request } from './request'

export interface CheckRun {
  id: number
  name: string
  status: string
  conclusion: string | null
  startedAt: string | null
  completedAt: string | null
  url: string | null
  /** "github-actions" for the jobs of a workflow, whose id is the check's. */
  app: string | null
  output: { title: string | null; summary: string | null; text: string | null }
}

export interface CommitStatus {
  context: string
  state: string
  description: string | null
  url: string | null
  updatedAt: string | null
}

export interface CheckRunsReport {
  runs: CheckRun[]
  statuses: CommitStatus[]
  /** Why this account may not see the check runs: there may be some, and they may have failed. */
  unseen?: string
}

const MOST_PAGES = 10

const NO_OUTPUT = { title: null, summary: null, text: null }

const Check = z
  .object({
    id: z.number(),
    name: text('check'),
    status: text('queued'),
    conclusion: maybeText,
    started_at: maybeText,
    completed_at: maybeText,
    html_url: maybeText,
    details_url: maybeText,
    app: z.object({ slug: maybeText }).catch({ slug: null }),
    output: z.object({ title: maybeText, summary: maybeText, text: maybeText }).catch(NO_OUTPUT),
  })
  .transform(
    (check): CheckRun => ({
      id: check.id,
      name: check.name,
      status: check.status,
      conclusion: check.conclusion,
      startedAt: check.started_at,
      completedAt: check.completed_at,
      url: check.html_url ?? check.details_url,
      app: check.app.slug,
      output: check.output,
    }),
  )

const Status = z
  .object({
    context: text('status'),
    state: text('pending'),
    description: maybeText,
    target_url: maybeText,
    updated_at: maybeText,
  })
  .transform(
    ({ target_url: url, updated_at: updatedAt, ...status }): CommitStatus => ({ ...status, url, updatedAt }),
  )

/** An account may see only one of the two kinds: then nothing is known of the other. */
export const commitCheckRuns = operation(
  async (repository: string, sha: string): Promise<CheckRunsReport> => {
    const { repo, owner } = repoPath(repository)
    const commit = repo + path`/commits/${sha}`
    const paths = [`${commit}/check-runs?per_page=100&filter=latest`, `${commit}/status?per_page=100`]
    const answers = await Promise.all(paths.map(path => request('GET', path)))
    const refusals = answers.filter(({ ok }) => !ok).map(answer => refusal(answer, owner))
    // Without an answer that will come later, a commit that fails would look like one without checks.
    const passing = refusals.find(refused => mayPass(refused))
    if (passing) throw passing
    if (refusals.length === answers.length) throw refusals[0]
    const [checks, statuses] = await Promise.all(
      LISTS.map((field, at) => allIn(field, paths[at] ?? '', answers[at])),
    )
    const unseen = answers[0]?.ok === false ? refusals[0]?.message : undefined
    return {
      runs: listOf(Check, checks),
      statuses: listOf(Status, statuses),
      ...(unseen && { unseen }),
    }
  },
)

const LISTS = ['check_runs', 'statuses']

/** The one that has failed may be on the last page. */
async function allIn(field: string, path: string, first: GitHubAnswer | undefined): Promise<unknown[]> {
  if (!first?.ok) return []
  const others = Array.from({ length: Math.min(lastPage(first.headers), MOST_PAGES) - 1 }, (_, at) =>
    must('GET', `${path}&page=${at + 2}`),
  )
  return [first, ...(await Promise.all(others))].flatMap(({ body }) => {
    const list = (body as Record<string, unknown> | null)?.[field]
    return Array.isArray(list) ? list : []
  })
}

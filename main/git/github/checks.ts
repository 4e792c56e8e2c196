// What GitHub and the services connected to it say about a commit: checks, and the older commit statuses.

import { z } from 'zod'
import { path } from '../../session'
import { listOf, maybeText, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { refusal, request } from './request'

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
}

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

/** An account may see only one of the two kinds. That counts as having none of the other. */
export const commitCheckRuns = operation(
  async (repository: string, sha: string): Promise<CheckRunsReport> => {
    const { repo, owner } = repoPath(repository)
    const commit = repo + path`/commits/${sha}`
    const answers = await Promise.all([
      request('GET', `${commit}/check-runs?per_page=100&filter=latest`),
      request('GET', `${commit}/status`),
    ])
    const refusals = answers.filter(({ ok }) => !ok).map(answer => refusal(answer, owner))
    // Without an answer that will come later, a commit that fails would look like one without checks.
    const passing = refusals.find(({ code }) => code === 'rate_limited' || code === 'unavailable')
    if (passing) throw passing
    if (refusals.length === answers.length) throw refusals[0]
    const [checks, statuses] = answers.map(
      ({ ok, body }) => (ok ? body : null) as Record<string, unknown> | null,
    )
    return { runs: listOf(Check, checks?.check_runs), statuses: listOf(Status, statuses?.statuses) }
  },
)

// Reads the results of checks for a commit, from GitHub Actions and other services. Some report "check runs", older
// ones "commit statuses".

import { z } from 'zod'
import { mayPass } from '../../core/may-pass'
import { path } from '../../session'
import { listOf, maybeText, text } from './fields'
import { operation } from './github-error'
import { repoPath } from './repo-path'
import { type GitHubAnswer, lastPage, refusal, request, requestOrThrow } from './request'

export interface CheckRun {
  id: number
  name: string
  status: string
  conclusion: string | null
  startedAt: string | null
  completedAt: string | null
  url: string | null
  /** The app that has reported it. For "github-actions", `id` is also the id of the workflow's job. */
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
  /** Why this account can't read the check runs. There may be some, and they may have failed. */
  unseenReason?: string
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

/**
 * Check runs and statuses of a commit. An account may be allowed to read only one of the two: then the other list is
 * empty.
 */
export const commitCheckRuns = operation(
  async (repository: string, sha: string): Promise<CheckRunsReport> => {
    const { repo, owner } = repoPath(repository)
    const commit = repo + path`/commits/${sha}`
    const paths = [`${commit}/check-runs?per_page=100&filter=latest`, `${commit}/status?per_page=100`]
    const answers = await Promise.all(paths.map(path => request('GET', path)))
    const refusals = answers.filter(({ ok }) => !ok).map(answer => refusal(answer, owner))

    // A failure that passes, as a rate limit, is thrown: else a commit whose checks fail would look like one without checks.
    const temporary = refusals.find(refused => mayPass(refused))
    if (temporary) throw temporary
    if (refusals.length === answers.length) throw refusals[0]

    const [checks, statuses] = await Promise.all(
      LIST_FIELDS.map((field, index) => allEntries(field, paths[index] ?? '', answers[index])),
    )
    const unseenReason = answers[0]?.ok === false ? refusals[0]?.message : undefined
    return {
      runs: listOf(Check, checks),
      statuses: listOf(Status, statuses),
      ...(unseenReason && { unseenReason }),
    }
  },
)

/** Fields of the two answers that have the list. */
const LIST_FIELDS = ['check_runs', 'statuses']

/**
 * The entries of all pages, since a failed check may be on the last one. `first` is the first page, which is read
 * already.
 */
async function allEntries(field: string, path: string, first: GitHubAnswer | undefined): Promise<unknown[]> {
  if (!first?.ok) return []
  const pages = Math.min(lastPage(first.headers), MOST_PAGES)
  const others = Array.from({ length: pages - 1 }, (_, index) =>
    requestOrThrow('GET', `${path}&page=${index + 2}`),
  )
  return [first, ...(await Promise.all(others))].flatMap(({ body }) => {
    const list = (body as Record<string, unknown> | null)?.[field]
    return Array.isArray(list) ? list : []
  })
}

// Opens, reads, changes and merges pull requests.

import { z } from 'zod'
import { count, listOf, maybeText, readAs, text } from './fields'
import { GitHubError, operation } from './github-error'
import { allPages } from './pages'
import { repoPath } from './repo-path'
import { explain, type GitHubAnswer, refusal, request, requestOrThrow } from './request'

export interface PullRequestInfo {
  number: number
  url: string
  /** Its id in GitHub's GraphQL interface. */
  nodeId: string
  draft: boolean
  state: 'open' | 'closed' | 'merged'
  headSha: string
  /** Whether it merges without conflicts. Null while GitHub is finding that out. */
  mergeable: boolean | null
  /** The commit that it was merged with. Null: it isn't merged. */
  mergeCommitSha: string | null
}

export interface PullRequestDetails extends PullRequestInfo {
  title: string
  headRef: string
  baseRef: string
  /** GitHub's own word: clean, dirty, behind, blocked, unknown … */
  mergeableState: string
  commits: number
  additions: number
  deletions: number
  changedFiles: number
}

export interface NewPullRequest {
  title: string
  head: string
  base: string
  body: string
  draft: boolean
}

const PullRequest = z
  .object({
    number: z.number(),
    html_url: z.string(),
    node_id: z.string(),
    draft: z.boolean().catch(false),
    state: text('open'),
    merged: z.boolean().catch(false),
    merged_at: maybeText,
    merge_commit_sha: maybeText,
    mergeable: z.boolean().nullable().catch(null),
    mergeable_state: text('unknown'),
    title: maybeText,
    head: z.object({ sha: text(''), ref: text('') }).catch({ sha: '', ref: '' }),
    base: z.object({ ref: text('') }).catch({ ref: '' }),
    commits: count,
    additions: count,
    deletions: count,
    changed_files: count,
  })
  .transform((pull): PullRequestDetails => {
    const merged = pull.merged || pull.merged_at !== null
    return {
      number: pull.number,
      url: pull.html_url,
      nodeId: pull.node_id,
      draft: pull.draft,
      state: stateOf(merged, pull.state),
      headSha: pull.head.sha,
      mergeable: pull.mergeable,
      // Of an open one, GitHub names a merge here that it has only tried.
      mergeCommitSha: merged ? pull.merge_commit_sha : null,
      title: pull.title ?? `#${pull.number}`,
      headRef: pull.head.ref,
      baseRef: pull.base.ref,
      mergeableState: pull.mergeable_state,
      commits: pull.commits,
      additions: pull.additions,
      deletions: pull.deletions,
      changedFiles: pull.changed_files,
    }
  })

function stateOf(isMerged: boolean, state: string): PullRequestInfo['state'] {
  if (isMerged) return 'merged'
  return state === 'closed' ? 'closed' : 'open'
}

const Review = z.object({ user: z.object({ login: z.string().min(1) }), state: z.string().min(1) })
const Merged = z.object({ merged: z.boolean().optional().catch(undefined), sha: maybeText })
/** GraphQL reports failures in an answer whose status is 200. */
const Failed = z.object({ errors: z.array(z.unknown()).min(1) })

/** The newest pull request from `head` to `base`, open or not. Null: there is none. */
export const findPullRequest = operation(find)

async function find(repository: string, head: string, base: string): Promise<PullRequestInfo | null> {
  const { repo, owner } = repoPath(repository)
  const order = { state: 'all', sort: 'created', direction: 'desc' }
  const query = new URLSearchParams({ head: `${owner}:${head}`, base, ...order })
  const { body } = await requestOrThrow('GET', `${repo}/pulls?${query}`, { owner })
  return listOf(PullRequest, body)[0] ?? null
}

export const getPullRequest = operation(
  async (repository: string, number: number): Promise<PullRequestDetails> => {
    const { repo, owner } = repoPath(repository)
    return readAs(PullRequest, (await requestOrThrow('GET', `${repo}/pulls/${number}`, { owner })).body)
  },
)

export const pullRequestDiff = operation(async (repository: string, number: number): Promise<string> => {
  const { repo, owner } = repoPath(repository)
  const accept = 'application/vnd.github.diff'
  return (await requestOrThrow('GET', `${repo}/pulls/${number}`, { owner, accept })).text
})

/**
 * Opens a pull request, or gives the one that is open already. Where a repository allows no drafts, it is opened as a
 * normal one.
 */
export const openPullRequest = operation(
  async (repository: string, pull: NewPullRequest): Promise<PullRequestInfo> => {
    const { repo, owner } = repoPath(repository)
    const open = (draft: boolean) => request('POST', `${repo}/pulls`, { body: { ...pull, draft } })
    let answer = await open(pull.draft)
    if (answer.status === 422 && pull.draft && /draft/i.test(explain(answer))) {
      answer = await open(false)
    }
    if (answer.ok) return readAs(PullRequest, answer.body)

    const alreadyExists = answer.status === 422 && /already exists/i.test(explain(answer))
    const existing = alreadyExists && (await find(repository, pull.head, pull.base))
    if (existing) return existing
    throw refusal(answer, owner)
  },
)

export const updatePullRequest = operation(
  async (repository: string, number: number, fields: Partial<NewPullRequest>): Promise<void> => {
    const { repo, owner } = repoPath(repository)
    await requestOrThrow('PATCH', `${repo}/pulls/${number}`, { body: fields, owner })
  },
)

export const markReadyForReview = operation(async (nodeId: string): Promise<void> => {
  const query =
    'mutation($id: ID!) { markPullRequestReadyForReview(input: { pullRequestId: $id }) { pullRequest { isDraft } } }'
  const answer = await requestOrThrow('POST', '/graphql', { body: { query, variables: { id: nodeId } } })
  if (Failed.safeParse(answer.body).success) throw refusal(answer)
})

/** Whether the repository doesn't allow this way to merge. */
const isMethodRefused = (answer: GitHubAnswer): boolean =>
  answer.status === 405 &&
  /(?:merge commits|squash merges|rebase merges) are not allowed/i.test(explain(answer))

/** Merges, and gives the new commit. With `sha`, GitHub refuses when that isn't the branch's last commit anymore. */
export const mergePullRequest = operation(
  async (
    repository: string,
    number: number,
    { title, message, sha }: { title: string; message: string; sha?: string },
  ): Promise<string | null> => {
    const { repo, owner } = repoPath(repository)
    const merge = (method: string) => {
      const body = { merge_method: method, commit_title: title, commit_message: message, sha }
      return request('PUT', `${repo}/pulls/${number}/merge`, { body })
    }
    // "merge" comes first, since it keeps all commits as they are.
    let answer = await merge('merge')
    for (const method of ['squash', 'rebase']) {
      if (isMethodRefused(answer)) answer = await merge(method)
    }
    const merged = Merged.safeParse(answer.body).data
    if (answer.ok && merged?.merged !== false) return merged?.sha ?? null
    if (answer.status !== 405 && answer.status !== 409) throw refusal(answer, owner)
    throw new GitHubError('github_refused', `GitHub won’t merge PR #${number}: ${explain(answer, owner)}`)
  },
)

/** Counts the reviewers who approve and who want changes. Only the last verdict of each counts, and comments are none. */
export const pullRequestReviews = operation(
  async (repository: string, number: number): Promise<{ approvals: number; changesRequested: number }> => {
    const { repo, owner } = repoPath(repository)
    const all = await allPages(`${repo}/pulls/${number}/reviews`, { maxPages: 10, owner })
    const reviews = listOf(Review, all).filter(({ state }) => state !== 'COMMENTED')
    // Later entries of a map replace earlier ones, so the last verdict of each reviewer stays.
    const verdicts = [...new Map(reviews.map(({ user, state }) => [user.login, state])).values()]
    return {
      approvals: verdicts.filter(state => state === 'APPROVED').length,
      changesRequested: verdicts.filter(state => state === 'CHANGES_REQUESTED').length,
    }
  },
)

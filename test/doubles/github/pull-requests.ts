// Pull requests of the GitHub double. What they say of commits, changes and conflicts is read from the real repository
// each time, so a push changes it, and merging one makes real commits. Reviews are only those that a test has put
// there, and they hold nothing up.

import { join } from 'node:path'
import { nextId, type Repository } from './repository'

export interface PullRequest {
  number: number
  nodeId: string
  title: string
  body: string | null
  /** The branch with the changes, and the one that they go to. */
  head: string
  base: string
  draft: boolean
  state: 'open' | 'closed'
  /** The last commit of its branch, as it was while the pull request was open. */
  headSha: string
  mergedAt: string | null
  mergeCommit: string | null
  createdAt: string
  reviews: { user: { login: string }; state: string }[]
}

/** What GitHub answers in place of doing what it was asked for. `status` is that of HTTP. */
export class Refused extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly errors?: unknown[],
  ) {
    super(message)
  }
}

export async function openPullRequest(
  repository: Repository,
  {
    title,
    head,
    base,
    body = null,
    draft = false,
  }: Pick<PullRequest, 'title' | 'head' | 'base'> & Partial<PullRequest>,
): Promise<PullRequest> {
  const refuse = (error: unknown) => new Refused(422, 'Validation Failed', [error])
  const headSha = await repository.sha(`refs/heads/${head}`)
  if (!headSha) throw refuse({ resource: 'PullRequest', field: 'head', code: 'invalid' })
  const difference = await compare(repository, `refs/heads/${base}`, headSha).catch(() => null)
  if (!difference) throw refuse({ resource: 'PullRequest', field: 'base', code: 'invalid' })
  const hasOpenOne = repository.pullRequests.some(
    pull => pull.state === 'open' && pull.head === head && pull.base === base,
  )
  if (hasOpenOne) {
    throw refuse({ message: `A pull request already exists for ${repository.owner}:${head}.` })
  }
  if (!difference.ahead) throw refuse({ message: `No commits between ${base} and ${head}` })

  const pull: PullRequest = {
    number: repository.pullRequests.length + 1,
    nodeId: `PR_${nextId()}`,
    title,
    body,
    head,
    base,
    draft,
    state: 'open',
    headSha,
    mergedAt: null,
    mergeCommit: null,
    createdAt: new Date().toISOString(),
    reviews: [],
  }
  repository.pullRequests.push(pull)
  return pull
}

/** `behind`: how many commits only the base has; `ahead`: how many only the head has. */
async function compare(repository: Repository, base: string, head: string) {
  const counts = await repository.git('rev-list', '--left-right', '--count', `${base}...${head}`)
  const [behind = 0, ahead = 0] = counts.split('\t').map(Number)
  return { behind, ahead }
}

function closeMerged(pull: PullRequest, mergeCommit: string): void {
  pull.state = 'closed'
  pull.draft = false
  pull.mergedAt = new Date().toISOString()
  pull.mergeCommit = mergeCommit
}

export async function describePullRequest(repository: Repository, pull: PullRequest) {
  const branch = `refs/heads/${pull.base}`
  if (pull.state === 'open') pull.headSha = (await repository.sha(`refs/heads/${pull.head}`)) ?? pull.headSha
  // A merged one is compared with the base as it was before.
  const start = pull.mergeCommit ? `${pull.mergeCommit}^1` : branch
  const { behind, ahead } = await compare(repository, start, pull.headSha)
  // Somebody has merged it on their own machine and pushed the base: GitHub notices, and closes it.
  if (pull.state === 'open' && !ahead) closeMerged(pull, await repository.git('rev-parse', branch))

  const { base, headSha, mergedAt, mergeCommit, number } = pull
  const [tree, changes] = await Promise.all([
    // The files as they are after a merge; null when it has conflicts, or was done already.
    mergedAt ? null : repository.git('merge-tree', '--write-tree', branch, headSha).catch(() => null),
    repository.git('diff', '--shortstat', `${start}...${headSha}`),
  ])
  const countOf = (word: string) => Number(new RegExp(`(\\d+) ${word}`).exec(changes)?.[1] ?? 0)
  const mergeableState = () => {
    if (mergedAt) return 'unknown'
    if (!tree) return 'dirty'
    return repository.strict && behind ? 'behind' : 'clean'
  }
  return {
    number,
    node_id: pull.nodeId,
    html_url: `https://github.com/${repository.fullName}/pull/${number}`,
    title: pull.title,
    body: pull.body,
    draft: pull.draft,
    state: pull.state,
    merged: mergedAt !== null,
    merged_at: mergedAt,
    merge_commit_sha: mergeCommit ?? tree,
    mergeable: mergedAt ? null : tree !== null,
    mergeable_state: mergeableState(),
    head: { ref: pull.head, sha: headSha },
    base: { ref: base },
    commits: ahead,
    additions: countOf('insertion'),
    deletions: countOf('deletion'),
    changed_files: countOf('file'),
    created_at: pull.createdAt,
  }
}

export type MergeMethod = 'merge' | 'squash' | 'rebase'

const NOT_ALLOWED: Record<MergeMethod, string> = {
  merge: 'Merge commits are not allowed on this repository.',
  squash: 'Squash merges are not allowed on this repository.',
  rebase: 'Rebase merges are not allowed on this repository.',
}

interface MergeRequest {
  method?: MergeMethod
  /** The commit's own words. Without them it gets those that GitHub's page fills in, which few people change. */
  title?: string
  message?: string
  /** The merge is refused when the branch has another last commit by now. */
  sha?: string
}

/** What the commit of a squash says: the messages of all commits, the pull request's text, or nothing. */
export type SquashMessage = 'COMMIT_MESSAGES' | 'PR_BODY' | 'BLANK'

async function usualMessage(repository: Repository, pull: PullRequest, method: MergeMethod): Promise<string> {
  if (method === 'merge') return pull.title
  if (repository.squashMessage !== 'COMMIT_MESSAGES') {
    return repository.squashMessage === 'BLANK' ? '' : (pull.body ?? '')
  }
  const range = `refs/heads/${pull.base}..${pull.headSha}`
  return repository.git('log', '--reverse', '--format=* %B', range)
}

/** Answers the id of the commit that the base branch ends with then. */
export async function mergePullRequest(
  repository: Repository,
  pull: PullRequest,
  { method = 'merge', title, message, sha }: MergeRequest,
): Promise<string> {
  const base = `refs/heads/${pull.base}`
  const baseSha = await repository.git('rev-parse', base)
  const { mergeable_state: state, merge_commit_sha: tree } = await describePullRequest(repository, pull)
  if (pull.state === 'closed' || !tree) throw new Refused(405, 'Pull Request is not mergeable')
  if (pull.draft) throw new Refused(405, 'Pull Request is still a draft')
  if (state === 'behind') throw new Refused(405, 'Head branch is out of date')
  if (sha && sha !== pull.headSha) {
    throw new Refused(409, 'Head branch was modified. Review and try the merge again.')
  }
  if (!repository.mergeMethods.includes(method)) throw new Refused(405, NOT_ALLOWED[method])

  let commit: string
  if (method === 'rebase') {
    commit = await rebase(repository, base, pull.headSha)
  } else {
    const parents = method === 'merge' ? ['-p', base, '-p', pull.headSha] : ['-p', base]
    const text = [
      title ?? `${pull.title} (#${pull.number})`,
      message ?? (await usualMessage(repository, pull, method)),
    ]
    commit = await repository.git('commit-tree', tree, ...parents, ...text.flatMap(part => ['-m', part]))
  }

  // The base moves only if nobody has moved it since: of two who merge at once, one is refused.
  await repository.git('update-ref', base, commit, baseSha).catch(() => {
    throw new Refused(405, 'Base branch was modified. Review and try the merge again.')
  })
  closeMerged(pull, commit)
  return commit
}

/** Makes each commit anew on top of the base, without the merges. Answers the last one. */
async function rebase(repository: Repository, base: string, head: string): Promise<string> {
  const folder = join(repository.path, 'rebasing')
  await repository.git('worktree', 'add', '--quiet', '--detach', folder, head)
  try {
    await repository.git('-C', folder, 'rebase', '--quiet', '--force-rebase', base)
    return await repository.git('-C', folder, 'rev-parse', 'HEAD')
  } catch {
    throw new Refused(405, 'This branch can’t be rebased due to conflicts')
  } finally {
    await repository.git('worktree', 'remove', '--force', folder)
  }
}

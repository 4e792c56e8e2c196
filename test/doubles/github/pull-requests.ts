// Pull requests of the GitHub double. What they say of branches and conflicts is read from the bare repository each
// time, so a push changes it.

import { join } from 'node:path'
import { nextId, type Repository } from './repository'

export interface PullRequest {
  number: number
  nodeId: string
  title: string
  body: string | null
  head: string
  base: string
  draft: boolean
  state: 'open' | 'closed'
  /** The head commit when it was last open. */
  headSha: string
  mergedAt: string | null
  mergeCommit: string | null
  createdAt: string
  reviews: { user: { login: string }; state: string }[]
}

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
  const apart = await distance(repository, `refs/heads/${base}`, headSha).catch(() => null)
  if (!apart) throw refuse({ resource: 'PullRequest', field: 'base', code: 'invalid' })
  if (
    repository.pullRequests.some(pull => pull.state === 'open' && pull.head === head && pull.base === base)
  ) {
    throw refuse({ message: `A pull request already exists for ${repository.owner}:${head}.` })
  }
  if (!apart.ahead) throw refuse({ message: `No commits between ${base} and ${head}` })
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

async function distance(repository: Repository, base: string, head: string) {
  const counts = await repository.git('rev-list', '--left-right', '--count', `${base}...${head}`)
  const [behind = 0, ahead = 0] = counts.split('\t').map(Number)
  return { behind, ahead }
}

function close(pull: PullRequest, mergeCommit: string): void {
  Object.assign(pull, { state: 'closed', draft: false, mergedAt: new Date().toISOString(), mergeCommit })
}

export async function describePullRequest(repository: Repository, pull: PullRequest) {
  const branch = `refs/heads/${pull.base}`
  if (pull.state === 'open') pull.headSha = (await repository.sha(`refs/heads/${pull.head}`)) ?? pull.headSha
  const start = pull.mergeCommit ? `${pull.mergeCommit}^1` : branch
  const { behind, ahead } = await distance(repository, start, pull.headSha)
  // Somebody has merged it on their own machine and pushed the base.
  if (pull.state === 'open' && !ahead) close(pull, await repository.git('rev-parse', branch))
  const { base, headSha, mergedAt, mergeCommit, number } = pull
  const [tree, sizes] = await Promise.all([
    // Null when the two don't merge cleanly.
    mergedAt ? null : repository.git('merge-tree', '--write-tree', branch, headSha).catch(() => null),
    repository.git('diff', '--shortstat', `${start}...${headSha}`),
  ])
  const size = (word: string) => Number(new RegExp(`(\\d+) ${word}`).exec(sizes)?.[1] ?? 0)
  const mergeableState = !tree ? 'dirty' : repository.strict && behind ? 'behind' : 'clean'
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
    mergeable_state: mergedAt ? 'unknown' : mergeableState,
    head: { ref: pull.head, sha: headSha },
    base: { ref: base },
    commits: ahead,
    additions: size('insertion'),
    deletions: size('deletion'),
    changed_files: size('file'),
    created_at: pull.createdAt,
  }
}

export type MergeMethod = 'merge' | 'squash' | 'rebase'

const NOT_ALLOWED: Record<MergeMethod, string> = {
  merge: 'Merge commits are not allowed on this repository.',
  squash: 'Squash merges are not allowed on this repository.',
  rebase: 'Rebase merges are not allowed on this repository.',
}

/** Without a text, as GitHub's own page fills it in and few people change it. */
interface Merging {
  method?: MergeMethod
  title?: string
  message?: string
  sha?: string
}

/** What a squash says of its commits, merges among them. */
export type SquashMessage = 'COMMIT_MESSAGES' | 'PR_BODY' | 'BLANK'

async function messageOf(repository: Repository, pull: PullRequest, method: MergeMethod): Promise<string> {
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
  { method = 'merge', title, message, sha }: Merging,
): Promise<string> {
  const base = `refs/heads/${pull.base}`
  const tip = await repository.git('rev-parse', base)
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
    commit = await rebased(repository, base, pull.headSha)
  } else {
    const parents = method === 'merge' ? ['-p', base, '-p', pull.headSha] : ['-p', base]
    const text = [
      title ?? `${pull.title} (#${pull.number})`,
      message ?? (await messageOf(repository, pull, method)),
    ]
    commit = await repository.git('commit-tree', tree, ...parents, ...text.flatMap(part => ['-m', part]))
  }
  // Of two who merge at once, one is refused.
  await repository.git('update-ref', base, commit, tip).catch(() => {
    throw new Refused(405, 'Base branch was modified. Review and try the merge again.')
  })
  close(pull, commit)
  return commit
}

/** Each commit anew, without the merges. */
async function rebased(repository: Repository, base: string, head: string): Promise<string> {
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

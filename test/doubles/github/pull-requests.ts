// Pull requests of the GitHub double. What they say of branches and conflicts is read from the bare repository each
// time, so a push changes it.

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
  if (!(await repository.sha(`refs/heads/${base}`)))
    throw refuse({ resource: 'PullRequest', field: 'base', code: 'invalid' })
  if (repository.pullRequests.some(pull => pull.state === 'open' && pull.head === head && pull.base === base))
    throw refuse({ message: `A pull request already exists for ${repository.owner}:${head}.` })
  if (!(await ahead(repository, base, headSha)))
    throw refuse({ message: `No commits between ${base} and ${head}` })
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

const ahead = async (repository: Repository, base: string, head: string) =>
  Number(await repository.git('rev-list', '--count', `refs/heads/${base}..${head}`))

/** Null when the two don't merge cleanly. */
const mergedTree = (repository: Repository, { base, headSha }: PullRequest) =>
  repository.git('merge-tree', '--write-tree', `refs/heads/${base}`, headSha).catch(() => null)

/** Takes over what was pushed meanwhile; a base that holds all of the branch has merged it. */
async function follow(repository: Repository, pull: PullRequest): Promise<void> {
  if (pull.state === 'closed') return
  pull.headSha = (await repository.sha(`refs/heads/${pull.head}`)) ?? pull.headSha
  if (!(await ahead(repository, pull.base, pull.headSha)))
    close(pull, await repository.git('rev-parse', `refs/heads/${pull.base}`))
}

function close(pull: PullRequest, mergeCommit: string): void {
  Object.assign(pull, { state: 'closed', draft: false, mergedAt: new Date().toISOString(), mergeCommit })
}

export async function describePullRequest(repository: Repository, pull: PullRequest) {
  await follow(repository, pull)
  const { base, headSha, mergedAt, mergeCommit, number } = pull
  const start = mergeCommit ? `${mergeCommit}^1` : `refs/heads/${base}`
  const [tree, behind, commits, sizes] = await Promise.all([
    mergedTree(repository, pull),
    repository.git('rev-list', '--count', `${headSha}..refs/heads/${base}`),
    repository.git('rev-list', '--count', `${start}..${headSha}`),
    repository.git('diff', '--shortstat', `${start}...${headSha}`),
  ])
  const size = (word: string) => Number(new RegExp(`(\\d+) ${word}`).exec(sizes)?.[1] ?? 0)
  const mergeableState = !tree ? 'dirty' : repository.strict && behind !== '0' ? 'behind' : 'clean'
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
    commits: Number(commits),
    additions: size('insertion'),
    deletions: size('deletion'),
    changed_files: size('file'),
    created_at: pull.createdAt,
  }
}

/** Answers the id of the merge commit. */
export async function mergePullRequest(
  repository: Repository,
  pull: PullRequest,
  { title, message, sha }: { title: string; message: string; sha?: string },
): Promise<string> {
  const { mergeable_state: state } = await describePullRequest(repository, pull)
  const tree = await mergedTree(repository, pull)
  if (pull.state === 'closed' || !tree) throw new Refused(405, 'Pull Request is not mergeable')
  if (pull.draft) throw new Refused(405, 'Pull Request is still a draft')
  if (state === 'behind') throw new Refused(405, 'Head branch is out of date')
  if (sha && sha !== pull.headSha)
    throw new Refused(409, 'Head branch was modified. Review and try the merge again.')
  const base = `refs/heads/${pull.base}`
  const parents = ['-p', base, '-p', pull.headSha]
  const commit = await repository.git('commit-tree', tree, ...parents, '-m', title, '-m', message)
  await repository.git('update-ref', base, commit)
  close(pull, commit)
  return commit
}

// Tells who has made a commit. The application's own name their project; those of agents name them as committer, which stays true on
// every computer. All others are somebody's own.

import type { OwnCommit } from '../../../common/repositories'
import { type CheckoutHandle, gitOrThrow } from './git'
import { PRODUCT } from './identity'
import { APPROVED } from './refs'

const AGENT_EMAIL = 'agent@plovin.invalid'

/** For the programs of agents. */
export const MARKS_AGENT = { GIT_COMMITTER_NAME: PRODUCT, GIT_COMMITTER_EMAIL: AGENT_EMAIL }

/** Whether an agent has committed since then. The user may do so as well, meanwhile. */
export const hasAgentsCommits = async (handle: CheckoutHandle, since: string): Promise<boolean> =>
  (await gitOrThrow(handle, ['log', '--format=%ce', `${since}..HEAD`, '--']))
    .split('\n')
    .includes(AGENT_EMAIL)

/**
 * Those that neither the application nor an agent has made, the newest first. Whoever adds something to one of the application's
 * ("commit --amend") makes it theirs: only the author's time stays. A merge brings no work of its own unless that was done to it.
 */
export async function ownCommits(
  handle: CheckoutHandle,
  range: readonly string[],
  { onBase = false, isDraft = () => false }: OwnOptions = {},
): Promise<OwnCommit[]> {
  const [commits, merges] = await Promise.all([commitsIn(handle, range), amendedMerges(handle, range)])
  const ownOrDrafts = commits.filter(commit => !commit.isOurs || isDraft(commit))
  const rewritten = ownOrDrafts.filter(({ writtenAt, committedAt }) => writtenAt < committedAt)
  const copies = rewritten.length ? await copiesOfOurs(handle, rewritten, onBase) : []
  const unexplained = ownOrDrafts
    .filter(({ sha }) => !copies.includes(sha))
    .map(({ sha, subject, isOurs }) => ({ sha, subject, ...(isOurs && { isDraft: true }) }))
  return [...merges, ...unexplained]
}

/** An approval leaves its merge checked out, and whoever amends "their last commit" then amends that. */
async function amendedMerges(handle: CheckoutHandle, range: readonly string[]): Promise<OwnCommit[]> {
  const log = await gitOrThrow(handle, ['log', '--merges', '--format=%H %at %ct %ce %s', ...range, '--'])
  const merges = log.split('\n').flatMap(line => {
    const [sha = '', written, committed, committer, ...subject] = line.split(' ')
    return written === committed || committer === AGENT_EMAIL ? [] : { sha, subject: subject.join(' ') }
  })
  if (!merges.length) return []
  // A rebase makes merges anew, too. What was added to one, none of its parents has.
  const input = merges.map(({ sha }) => `${sha}\n`).join('')
  const changes = await gitOrThrow(handle, ['diff-tree', '--stdin', '--cc', '--no-ext-diff'], { input })
  return merges.filter(({ sha }) => changes.includes(`${sha}\ndiff --cc `))
}

interface OwnOptions {
  onBase?: boolean
  /** Of the application's commits: whether somebody has merged it themselves, before anybody has approved it. */
  isDraft?(commit: Commit): boolean
}

export interface Commit extends OwnCommit {
  isOurs: boolean
  /** The id of the project whose stage has made it, and that stage's number. */
  project: string
  stage: number
  /** Whoever copies a commit leaves its author's address and time as they are. */
  authorAndTime: string
  writtenAt: number
  committedAt: number
}

async function commitsIn(handle: CheckoutHandle, range: readonly string[]): Promise<Commit[]> {
  const format =
    '--format=%H%x00%s%x00%ce%x00%ae%x00%at%x00%ct%x00%(trailers:key=Plovin-Project,valueonly,separator=%x20)%x00%(trailers:key=Plovin-Stage,valueonly,separator=%x20)'
  const log = await gitOrThrow(handle, ['log', '--no-merges', format, ...range, '--'])
  return log.split('\n').flatMap(line => {
    const [sha = '', subject = '', committer, author, at = '', committed, project = '', stage = ''] =
      line.split('\0')
    const isOurs = committer === AGENT_EMAIL || (!!project && at === committed)
    const of = { project, stage: committer === AGENT_EMAIL ? 0 : Number.parseInt(stage, 10) }
    const times = { writtenAt: Number(at), committedAt: Number(committed) }
    return sha ? { sha, subject, isOurs, authorAndTime: `${author} ${at}`, ...of, ...times } : []
  })
}

/**
 * A rebase, as in "git pull --rebase", makes the application's commits anew in the user's name. With the same change they stay the
 * application's; git remembers where they were before. On the base branch only what an approval had merged: whoever copies a draft there
 * does it themselves.
 */
async function copiesOfOurs(
  handle: CheckoutHandle,
  commits: readonly Commit[],
  onBase: boolean,
): Promise<string[]> {
  const since = Math.min(...commits.map(({ writtenAt }) => writtenAt))
  const all = ['--reflog', '--branches', '--remotes', `--since=${since}`]
  const merges = [
    'log',
    '--merges',
    '--extended-regexp',
    '--grep=^Merge (stage|phase) .+ into ',
    '--format=%H',
  ]
  const approved = onBase
    ? (await gitOrThrow(handle, [...merges, ...all, '--'])).split('\n').filter(Boolean)
    : all
  const earlier = approved.length ? await commitsIn(handle, [...approved, `--since=${since}`]) : []
  // What an approval has named stays approved, too.
  const namedByApprovals = await commitsIn(handle, [`--glob=${APPROVED}*`, `--since=${since}`])
  // The application copies commits, too, and the user's stay theirs.
  const originals = [...earlier.filter(({ isOurs }) => isOurs), ...namedByApprovals]
  const pairs = commits.flatMap(copy =>
    originals
      .filter(each => each.authorAndTime === copy.authorAndTime && each.committedAt < copy.committedAt)
      .map(original => ({ copy: copy.sha, original: original.sha })),
  )
  if (!pairs.length) return []
  const input = pairs.map(({ copy, original }) => `${copy}\n${original}\n`).join('')
  const changes = ['diff-tree', '--stdin', '--root', '--patch', '--binary', '--no-ext-diff', '--no-textconv']
  const ids = await gitOrThrow(handle, ['patch-id', '--stable'], {
    input: await gitOrThrow(handle, changes, { input }),
  })
  const changeOf = new Map(ids.split('\n').map(line => [line.split(' ')[1], line.split(' ')[0]]))
  return pairs.flatMap(({ copy, original }) =>
    changeOf.has(copy) && changeOf.get(copy) === changeOf.get(original) ? copy : [],
  )
}

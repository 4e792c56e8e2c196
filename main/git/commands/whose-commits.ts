// Tells who has made a commit. The application's commits name their project in the message, and those of agents have an
// address of their own as committer. All others were made by people themselves: these are "own" commits.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { OwnCommit } from '../../../common/repositories'
import { type CheckoutHandle, must } from './git'
import { PRODUCT } from './identity'
import { APPROVED } from './refs'

const AGENT_EMAIL = 'agent@plovin.invalid'

/** Environment for the programs of agents, so that their commits can be told from those of people. */
export const MARKS_AGENT = { GIT_COMMITTER_NAME: PRODUCT, GIT_COMMITTER_EMAIL: AGENT_EMAIL }

/** Whether an agent has made any of the commits since `since`. */
export const hasAgentsCommits = async (handle: CheckoutHandle, since: string): Promise<boolean> =>
  (await must(handle, ['log', '--format=%ce', `${since}..HEAD`, '--'])).split('\n').includes(AGENT_EMAIL)

/** The files that agents have changed in their own commits since `since`. */
export async function filesOfAgentsCommits(handle: CheckoutHandle, since: string): Promise<string[]> {
  const search = ['log', '-m', '--no-renames', '--name-only', '--format=', '-z', `--committer=${AGENT_EMAIL}`]
  return (await must(handle, [...search, `${since}..HEAD`, '--'])).split('\0').filter(Boolean)
}

/**
 * The commits that people have made themselves, the newest first, but with merges before all others. One of the application's that somebody has amended
 * counts as theirs: its author's time is then older than its commit. A merge counts only when somebody has amended it.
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
  const withoutCopies = ownOrDrafts
    .filter(({ sha }) => !copies.includes(sha))
    .map(({ sha, subject, isOurs }) => ({ sha, subject, ...(isOurs && { isDraft: true }) }))
  return [...merges, ...withoutCopies]
}

/** Merges that somebody has amended. An approval leaves its merge checked out, so `git commit --amend` changes that. */
async function amendedMerges(handle: CheckoutHandle, range: readonly string[]): Promise<OwnCommit[]> {
  const log = await must(handle, ['log', '--merges', '--format=%H %at %ct %ce %s', ...range, '--'])
  const merges = log.split('\n').flatMap(line => {
    const [sha = '', written, committed, committer, ...subject] = line.split(' ')
    return written === committed || committer === AGENT_EMAIL ? [] : { sha, subject: subject.join(' ') }
  })
  if (!merges.length) return []

  // A rebase rewrites merges as well. Only an amended one has content that none of its parents has, which `--cc` shows.
  const input = merges.map(({ sha }) => `${sha}\n`).join('')
  const changes = await must(handle, ['diff-tree', '--stdin', '--cc', '--no-ext-diff'], { input })
  return merges.filter(({ sha }) => changes.includes(`${sha}\ndiff --cc `))
}

interface OwnOptions {
  /** The commits are on the base branch. */
  onBase?: boolean
  /**
   * Whether a commit of the application is a draft that somebody has merged before it was approved. It counts as theirs
   * then.
   */
  isDraft?(commit: Commit): boolean
}

export interface Commit extends OwnCommit {
  /** The application or an agent has made it. */
  isOurs: boolean
  /** The id of the project whose stage has made it; empty when the commit names none. */
  project: string
  /** That stage's number. 0 for a commit of an agent, and NaN when the message names no stage. */
  stage: number
  /** The author's address and time, which stay the same when a commit is copied. */
  authorAndTime: string
  writtenAt: number
  committedAt: number
}

async function commitsIn(handle: CheckoutHandle, range: readonly string[]): Promise<Commit[]> {
  const format =
    '--format=%H%x00%s%x00%ce%x00%ae%x00%at%x00%ct%x00%(trailers:key=Plovin-Project,valueonly,separator=%x20)%x00%(trailers:key=Plovin-Stage,valueonly,separator=%x20)'
  const [log, amended] = await Promise.all([
    must(handle, ['log', '--no-merges', format, ...range, '--']),
    amendedHere(handle),
  ])
  return log.split('\n').flatMap(line => {
    const [sha = '', subject = '', committer, author, written = '', committed, project = '', stage = ''] =
      line.split('\0')
    const isAsMade = written === committed && !amended.has(sha)
    const isOurs = committer === AGENT_EMAIL || (!!project && isAsMade)
    if (!sha) return []
    return {
      sha,
      subject,
      isOurs,
      authorAndTime: `${author} ${written}`,
      project,
      stage: committer === AGENT_EMAIL ? 0 : Number.parseInt(stage, 10),
      writtenAt: Number(written),
      committedAt: Number(committed),
    }
  })
}

/**
 * The commits that `git commit --amend` has made on this computer, from git's own record of them. With `--reset-author`,
 * such a commit itself doesn't tell.
 */
async function amendedHere({ gitDir }: CheckoutHandle): Promise<ReadonlySet<string>> {
  const log = await readFile(join(gitDir, 'logs', 'HEAD'), 'utf8').catch(() => '')
  return new Set([...log.matchAll(/^\w+ (\w+) .*\tcommit \(amend\)/gm)].map(([, sha = '']) => sha))
}

/**
 * Which of these commits are mere copies of the application's. A rebase, as in "git pull --rebase", makes its commits
 * anew in the user's name; git still has the originals, and the change in them is the same. On the base branch only
 * commits that an approval had merged count as originals: a draft gets there only when somebody copies it themselves.
 */
async function copiesOfOurs(
  handle: CheckoutHandle,
  commits: readonly Commit[],
  onBase: boolean,
): Promise<string[]> {
  const since = Math.min(...commits.map(({ writtenAt }) => writtenAt))
  const everywhere = ['--reflog', '--branches', '--remotes', `--since=${since}`]
  const merges = [
    'log',
    '--merges',
    '--extended-regexp',
    '--grep=^Merge (stage|phase) .+ into ',
    '--format=%H',
  ]
  const searched = onBase
    ? (await must(handle, [...merges, ...everywhere, '--'])).split('\n').filter(Boolean)
    : everywhere
  const earlier = searched.length ? await commitsIn(handle, [...searched, `--since=${since}`]) : []
  // People's own commits that an approval has named stay approved when they are copied.
  const namedByApprovals = await commitsIn(handle, [`--glob=${APPROVED}*`, `--since=${since}`])
  // People's other commits are no originals: a copy of one is still theirs.
  const originals = [...earlier.filter(({ isOurs }) => isOurs), ...namedByApprovals]
  const pairs = commits.flatMap(copy =>
    originals
      .filter(({ authorAndTime }) => authorAndTime === copy.authorAndTime)
      .filter(({ committedAt }) => committedAt < copy.committedAt)
      .map(original => ({ copy: copy.sha, original: original.sha })),
  )
  if (!pairs.length) return []

  // Git gives the same id to commits with the same change.
  const input = pairs.map(({ copy, original }) => `${copy}\n${original}\n`).join('')
  const diff = ['diff-tree', '--stdin', '--root', '--patch', '--binary', '--no-ext-diff', '--no-textconv']
  const changes = await must(handle, diff, { input })
  const ids = await must(handle, ['patch-id', '--stable'], { input: changes })
  const changeOf = new Map(
    ids.split('\n').map(line => {
      const [change, commit] = line.split(' ')
      return [commit, change]
    }),
  )
  return pairs.flatMap(({ copy, original }) =>
    changeOf.has(copy) && changeOf.get(copy) === changeOf.get(original) ? copy : [],
  )
}

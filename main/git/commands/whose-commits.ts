// Tells who has made a commit. The application's commits name their project in the message, and those of agents have an
// address of their own as committer. All others were made by people themselves: these are "own" commits.

import type { OwnCommit } from '../../../common/own-work'
import { AMENDED_KEY, amendedHere } from './amended'
import { differing } from './differing'
import { type CheckoutHandle, must } from './git'
import { PRODUCT } from './identity'
import { tryMerge } from './try-merge'

/** Names a file in the message of a commit: it has changed while a command of an agent ran, and the agent doesn't name it. */
export const UNNAMED_KEY = 'Plovin-Unnamed'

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

interface OwnOptions {
  /**
   * The end of the branch that has the originals: a copy of one is nobody's own. Null: there is no such branch. Without it, the
   * application's commits are originals, wherever they are.
   */
  originalsIn?: string | null
  /**
   * The end of the approved base branch. What somebody has written into a merge doesn't count where that branch has it,
   * too.
   */
  approvedBase?: string | null
  /**
   * Whether a commit of the application is a draft that somebody has merged before it was approved. It counts as theirs
   * then.
   */
  isDraft?(commit: Commit): boolean
  /** Adds the application's commits that have files which no agent has named: people may have saved them. */
  withUnnamed?: boolean
}

/**
 * The commits that people have made themselves, the newest first, but with merges before all others. One of the
 * application's that somebody has amended counts as theirs: its author's time is then older than its commit. A merge
 * counts only when somebody has changed something in it.
 */
export async function ownCommits(
  handle: CheckoutHandle,
  range: readonly string[],
  { originalsIn, approvedBase, isDraft = () => false, withUnnamed = false }: OwnOptions = {},
): Promise<OwnCommit[]> {
  const all = await readCommits(handle, range)
  const merges = all.filter(({ isMerge }) => isMerge)
  const changedMerges = await mergesWithMore(handle, merges, approvedBase)

  const commits = all.filter(({ isMerge }) => !isMerge)
  const ownOrDrafts = commits.filter(commit => !commit.isOurs || isDraft(commit))
  // A copy is committed later than it was written, and so is an amended commit.
  const rewritten = ownOrDrafts.filter(({ writtenAt, committedAt }) => writtenAt < committedAt)
  const copies = rewritten.length ? await copiesIn(handle, rewritten, originalsIn) : []
  const withoutCopies = ownOrDrafts
    .filter(({ sha }) => !copies.includes(sha))
    .map(({ sha, subject, isOurs }) => ({ sha, subject, ...(isOurs && { isDraft: true }) }))

  const agentsWithUnnamed = withUnnamed
    ? commits.filter(commit => commit.files?.length && !ownOrDrafts.includes(commit))
    : []
  const unnamed = agentsWithUnnamed.map(({ sha, subject, files }) => ({ sha, subject, files }))
  return [...changedMerges, ...withoutCopies, ...unnamed]
}

/**
 * Merges with more than they bring together. An approval leaves its merge checked out, so `git commit --amend` changes that; and
 * whoever concludes one with `git commit -a` has all in it that they hadn't committed.
 */
async function mergesWithMore(
  handle: CheckoutHandle,
  merges: readonly Commit[],
  approvedBase: OwnOptions['approvedBase'],
): Promise<OwnCommit[]> {
  const peoples = merges.filter(({ isOurs }) => !isOurs)
  if (!peoples.length) return []

  // A rebase rewrites merges as well, and changes nothing in them. A changed one has content that none of its parents
  // has, which `--cc` shows.
  const input = peoples.map(({ sha }) => `${sha}\n`).join('')
  const changes = await must(handle, ['diff-tree', '--stdin', '--cc', '--no-ext-diff'], { input })
  const found: OwnCommit[] = []
  for (const merge of peoples) {
    const { sha, subject, isMerge, isAsMade } = merge
    if (!changes.includes(`${sha}\ndiff --cc `)) continue
    const hasMore = !isAsMade || (await changesMoreThanConflicts(handle, merge, approvedBase))
    if (hasMore) found.push({ sha, subject, isMerge })
  }
  return found
}

/**
 * Whether the merge has changed files that had no conflict, and that aren't the same in `approvedBase`. False where this
 * git can't tell.
 */
async function changesMoreThanConflicts(
  handle: CheckoutHandle,
  { sha, parents: [ours = '', theirs = ''] }: Commit,
  approvedBase: OwnOptions['approvedBase'],
): Promise<boolean> {
  const merged = await tryMerge(handle, ours, theirs)
  if (!merged) return false
  const changed = await differing(handle, merged.tree, sha)
  const withoutConflict = changed.filter(path => !merged.conflicts.includes(path))
  if (!withoutConflict.length || !approvedBase) return withoutConflict.length > 0
  const differsFromBase = await differing(handle, approvedBase, sha)
  return withoutConflict.some(path => differsFromBase.includes(path))
}

export interface Commit extends OwnCommit {
  parents: string[]
  isMerge: boolean
  /** An agent has made it, or copied it for one. */
  isAgents: boolean
  /** Nobody has amended or copied it since. */
  isAsMade: boolean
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

/** Asks git for what stands behind this key at the end of a commit's message. Empty: the message doesn't have it. */
const trailer = (key: string) => `%(trailers:key=${key},valueonly,separator=%x20)`

/** What git is asked for each commit, in its own words: "%ce" is the committer's address. */
const FIELDS = {
  sha: '%H',
  parents: '%P',
  subject: '%s',
  committer: '%ce',
  author: '%ae',
  writtenAt: '%at',
  committedAt: '%ct',
  project: trailer('Plovin-Project'),
  stage: trailer('Plovin-Stage'),
  run: trailer('Plovin-Run'),
  /** The files that no agent has named. */
  unnamed: trailer(UNNAMED_KEY),
  /** Earlier commits that somebody has amended. */
  amended: trailer(AMENDED_KEY),
}

/** A commit as git answers it. */
type LoggedCommit = Record<keyof typeof FIELDS, string>

function readLogged(line: string): LoggedCommit {
  const values = line.split('\0')
  const fields = Object.keys(FIELDS).map((field, index) => [field, values[index] ?? ''])
  return Object.fromEntries(fields)
}

async function readCommits(handle: CheckoutHandle, range: readonly string[]): Promise<Commit[]> {
  const format = `--format=${Object.values(FIELDS).join('%x00')}`
  const log = await must(handle, ['log', format, ...range, '--'])
  const logged = log.split('\n').filter(Boolean).map(readLogged)
  const amendedElsewhere = logged.flatMap(({ amended }) => amended.split(' ').filter(Boolean))
  const amended = new Set([
    ...(await amendedHere(handle)),
    ...amendedElsewhere,
    ...besideTheirOriginal(logged),
  ])

  return logged.map(({ sha, subject, parents, committer, author, project, stage, unnamed, ...times }) => {
    const isAgents = committer === AGENT_EMAIL
    const isAsMade = times.writtenAt === times.committedAt && !amended.has(sha)
    return {
      sha,
      subject,
      parents: parents.split(' '),
      isMerge: parents.includes(' '),
      isAgents,
      isAsMade,
      isOurs: isAgents || (!!project && isAsMade),
      authorAndTime: `${author} ${times.writtenAt}`,
      project,
      stage: isAgents ? 0 : Number.parseInt(stage, 10),
      writtenAt: Number(times.writtenAt),
      committedAt: Number(times.committedAt),
      ...(unnamed && { files: unnamed.split(' ').map(readPath) }),
    }
  })
}

/**
 * The commits that somebody has amended elsewhere after they were pushed: a pull has brought back what they had been,
 * with the same message on the same parent. `commits` begin with the newest.
 */
function besideTheirOriginal(commits: readonly LoggedCommit[]): string[] {
  const originals = new Set<string>()
  return commits.toReversed().flatMap(({ sha, parents, subject, project, stage, run }) => {
    const placeAndMessage = [parents, subject, project, stage, run].join('\0')
    if (project && originals.has(placeAndMessage)) return sha
    originals.add(placeAndMessage)
    return []
  })
}

/** Anybody can write such a message, also one that can't be decoded. */
function readPath(encoded: string): string {
  try {
    return decodeURI(encoded)
  } catch {
    return encoded
  }
}

/**
 * Which of these commits are mere copies. A rebase, as in "git pull --rebase", makes the application's commits anew in the
 * user's name; git still has the originals, and the change in them is the same. People's own commits are only originals where
 * they were approved: else a copy of one is still theirs.
 */
async function copiesIn(
  handle: CheckoutHandle,
  commits: readonly Commit[],
  originalsIn: OwnOptions['originalsIn'],
): Promise<string[]> {
  if (originalsIn === null) return []
  const since = `--since=${Math.min(...commits.map(({ writtenAt }) => writtenAt))}`
  const range = originalsIn ? [originalsIn] : ['--reflog', '--branches', '--remotes']
  const candidates = await readCommits(handle, ['--no-merges', since, ...range])
  const originals = originalsIn ? candidates : candidates.filter(({ isOurs }) => isOurs)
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

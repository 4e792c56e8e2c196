import { differing } from './differing'
import { type CheckoutHandle, must } from './git'
import { isAncestor } from './is-ancestor'
import { waitingRef } from './refs'
import { sha } from './sha'

/** Where commits are safe, and people find them: on branches, in tags, and on the base branch that waits for its push. */
const PLACES = ['refs/heads', 'refs/remotes', 'refs/tags', waitingRef('').replace(/\/$/, '')]

/**
 * Makes a branch for commits that no branch or tag would hold anymore, so that they can be found again. Gives its name, or
 * null when another branch or tag has them. `losing` are full names of branches that don't count: they are about to lose them, or
 * may have them in their history alone.
 */
export async function keepCommits(
  handle: CheckoutHandle,
  revision: string,
  ...losing: string[]
): Promise<string | null> {
  const tip = await sha(handle, revision)
  if (!tip) return null
  // One walk through the history, also where there are thousands of branches. Git forgets what is excluded after each `--glob`.
  const exclusions = losing.map(ref => `--exclude=${ref}`)
  const others = PLACES.flatMap(place => [...exclusions, `--glob=${place}`])
  const lost = await must(handle, ['rev-list', '--max-count=1', tip, '--not', ...others])
  return lost.trim() || (losing.length && (await isInHistoryAlone(handle, tip, losing)))
    ? keepAnyway(handle, tip)
    : null
}

/**
 * Like `keepCommits`, also where other branches have the commit in their history: nobody finds it there. Gives the
 * branch's name.
 */
export async function keepAnyway(handle: CheckoutHandle, commit: string): Promise<string> {
  const branch = keptBranch(commit)
  await must(handle, ['branch', '--force', '--no-track', branch, commit])
  return branch
}

export const keptBranch = (commit: string): string => `plovin-kept-${commit.slice(0, 10)}`

/** Begins the line in a merge's message that names the commit of which the merge has taken nothing over. */
export const LEFT_OUT = 'Plovin-Left-Out: '

/** Whether a branch has begun anew without the commit, and has it in its history alone. */
export const isLeftOut = async (handle: CheckoutHandle, commit: string): Promise<boolean> =>
  (await mergesWithout(handle, commit)).length > 0

/**
 * Whether somebody has taken this work off again, as after a trial: in `start`, the files of its last commit are as
 * they were before that.
 */
export async function isTakenOff(handle: CheckoutHandle, tip: string, start: string): Promise<boolean> {
  const before = await sha(handle, `${tip}^`)
  if (!before) return false
  const changed = await differing(handle, before, tip)
  const changedSince = new Set(await differing(handle, before, start))
  return changed.length > 0 && !changed.some(path => changedSince.has(path))
}

/** Whether all branches that have the commit have taken nothing of it over, but for those that are `losing` it. */
async function isInHistoryAlone(
  handle: CheckoutHandle,
  commit: string,
  losing: readonly string[],
): Promise<boolean> {
  const merges = await mergesWithout(handle, commit)
  if (!merges.length) return false
  const search = ['for-each-ref', '--format=%(refname)', `--contains=${commit}`]
  const holders = await must(handle, [...search, ...merges.map(merge => `--no-contains=${merge}`), ...PLACES])
  return holders.split('\n').every(ref => !ref || losing.includes(ref))
}

/** The last commits of all that the range has in its history alone. */
export const leftOutIn = async (handle: CheckoutHandle, ...range: string[]): Promise<string[]> =>
  (await mergesLeavingOut(handle, range)).map(({ leftOut }) => leftOut)

/** The merges that have the commit in their history, and have taken nothing of it over. */
async function mergesWithout(handle: CheckoutHandle, commit: string): Promise<string[]> {
  const found: string[] = []
  const merges = await mergesLeavingOut(handle, ['--branches', '--remotes', '--not', commit])
  for (const { merge, filesOf, leftOut } of merges) {
    const isOnlyLeftOut =
      (await isAncestor(handle, commit, leftOut)) && !(await isAncestor(handle, commit, filesOf))
    if (isOnlyLeftOut) found.push(merge)
  }
  return found
}

/**
 * The merges of the range that have taken over nothing of one side (`leftOut`), and have all files as the other side had
 * them (`filesOf`).
 */
async function mergesLeavingOut(handle: CheckoutHandle, range: readonly string[]) {
  const search = ['log', '--merges', '--fixed-strings', `--grep=${LEFT_OUT}`, '--format=%H %P']
  const merges = await must(handle, [...search, ...range, '--'])
  return merges
    .split('\n')
    .filter(Boolean)
    .map(line => {
      const [merge = '', filesOf = '', leftOut = ''] = line.split(' ')
      return { merge, filesOf, leftOut }
    })
}

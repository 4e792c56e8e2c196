// Merges the approved base branch with another line of work. One of them may have taken off again what somebody had only tried out
// there. Git alone would take that off the other side as well, though it was approved there.

import { type CheckoutHandle, git, must } from '../commands/git'
import { identity } from '../commands/identity'
import { isAncestor } from '../commands/is-ancestor'
import { remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { mergeOnto } from './merge-here'

interface Join {
  onto: string
  other: string
  /** The approved base branch. The other of the two is what isn't it. */
  approved: 'onto' | 'other'
  base: string
  message: string
}

/**
 * Merges `other` into `onto` by what both have changed since they were last level, and gives the merge. Null: git's own
 * merge does the same, or this one has conflicts.
 */
export async function joinSinceLevel(
  handle: CheckoutHandle,
  { onto, other, approved, base, message }: Join,
): Promise<string | null> {
  const sides = approved === 'onto' ? ([onto, other] as const) : ([other, onto] as const)
  const { stdout } = await git(handle, ['merge-base', '--all', onto, other])
  const level = await lastLevel(handle, base, ...sides)
  if (!level || stdout.trim() === level) return null

  const author = await identity(handle)
  const commitFilesOf = async (commit: string, parents: readonly string[]) => {
    const parentArgs = parents.flatMap(parent => ['-p', parent])
    const args = [...author, 'commit-tree', `${commit}^{tree}`, ...parentArgs, '-m', message]
    return (await must(handle, args)).trim()
  }
  // Git compares both sides with their last common commit. For a copy of `other` right above `level`, that is `level`.
  const copy = await commitFilesOf(other, [level])
  const { merge } = await mergeOnto(handle, onto, copy, `origin/${base}`, [message])
  return merge && commitFilesOf(merge, [onto, other])
}

/** The last commit that both sides have, and with which the approved base branch has ended at some time. */
async function lastLevel(
  handle: CheckoutHandle,
  base: string,
  approved: string,
  other: string,
): Promise<string | null> {
  // The first parents are the branch's own line, without the commits that merges have brought. The newest comes first.
  const line = await must(handle, ['rev-list', '--first-parent', approved, `^${other}`, '--'])
  const oldestMissing = line.trim().split('\n').at(-1)
  const levelOnLine = oldestMissing ? await sha(handle, `${oldestMissing}^`) : approved

  // What waits here for its push may have been joined with the remote's since, whose earlier ends aren't on that line
  // then. Git keeps a list of them, the newest first.
  const { stdout } = await git(handle, ['log', '--walk-reflogs', '--format=%H', remoteRef(base), '--'])
  for (const end of stdout.split('\n').filter(Boolean)) {
    if (levelOnLine && (await isAncestor(handle, end, levelOnLine))) return levelOnLine
    if ((await isAncestor(handle, end, approved)) && (await isAncestor(handle, end, other))) return end
  }
  return levelOnLine
}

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
 * Merges `other` into `onto` by what both have changed since they were last level, and gives the merge. Null: git's own merge does
 * the same, or this one has conflicts.
 */
export async function joinUntried(
  handle: CheckoutHandle,
  { onto, other, approved, base, message }: Join,
): Promise<string | null> {
  const sides = approved === 'onto' ? ([onto, other] as const) : ([other, onto] as const)
  const { stdout } = await git(handle, ['merge-base', '--all', onto, other])
  const level = await lastLevel(handle, base, ...sides)
  if (!level || stdout.trim() === level) return null

  const author = await identity(handle)
  const make = async (files: string, ...parents: string[]) => {
    const parentArgs = parents.flatMap(parent => ['-p', parent])
    const args = [...author, 'commit-tree', `${files}^{tree}`, ...parentArgs, '-m', message]
    return (await must(handle, args)).trim()
  }
  const { merge } = await mergeOnto(handle, onto, await make(other, level), `origin/${base}`, [message])
  return merge && make(merge, onto, other)
}

/** The last commit of both with which the approved base branch has ever ended. */
async function lastLevel(
  handle: CheckoutHandle,
  base: string,
  approved: string,
  other: string,
): Promise<string | null> {
  const since = await must(handle, ['rev-list', '--first-parent', approved, `^${other}`, '--'])
  const first = since.trim().split('\n').at(-1)
  const onLine = first ? await sha(handle, `${first}^`) : approved
  // What waits for its push may have been joined with the remote's since.
  const { stdout } = await git(handle, ['log', '--walk-reflogs', '--format=%H', remoteRef(base), '--'])
  for (const end of stdout.split('\n').filter(Boolean)) {
    if (onLine && (await isAncestor(handle, end, onLine))) return onLine
    if ((await isAncestor(handle, end, approved)) && (await isAncestor(handle, end, other))) return end
  }
  return onLine
}

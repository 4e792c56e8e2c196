// Merges the branch of a stage or phase into the base branch.

import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { secretToHoldBack } from '../commands/held-back'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { mergeHere } from './merge-here'
import { inSpareWorkTree, isSpareWorkTree } from './spare-work-tree'
import { goTo } from './switch-to'

interface BranchMerge {
  branch: string
  base: string
  paragraphs: string[]
  /** What the user does once the conflicts are resolved: "retry". */
  again: string
}

/**
 * Merges the branch with a merge commit, checks the base branch out, and gives the commit. When it fails, the base
 * branch is as before.
 */
export async function mergeBranch(
  handle: CheckoutHandle,
  { branch, base, paragraphs, again }: BranchMerge,
): Promise<string | null> {
  // A secret that the base branch has already doesn't stop the merge: the next push of that branch reports it.
  const secret = await secretToHoldBack(handle, localRef(branch), localRef(base))
  if (secret) throw new GitError(`${secret.what}. ${branch} isn’t merged until its commits are without it.`)
  const merge = async (place: CheckoutHandle) => {
    await goTo(place, base)
    return mergeHere(place, localRef(branch), branch, paragraphs)
  }
  // The base branch lacks the branch's files until they are merged. When the branch is checked out, it is merged
  // elsewhere, so that the files don't vanish from the folder for a moment.
  const isInFolder = !isSpareWorkTree(handle) && (await currentBranch(handle)) === branch
  const merged = isInFolder ? await inSpareWorkTree(handle, merge) : await merge(handle)
  if (merged.code === 0) {
    await goTo(handle, base)
    return sha(handle, 'HEAD')
  }

  const { conflicts } = merged
  throw new GitError(
    conflicts.length
      ? `${branch} conflicts with ${base} in ${someOf(conflicts)}. Resolve it in ${handle.display}, then ${again}.`
      : `Couldn’t merge ${branch} into ${base}: ${why(merged)}`,
    conflicts.length > 0,
  )
}

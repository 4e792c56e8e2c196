import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { secretToHoldBack } from '../commands/held-back'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { whyFailed } from '../commands/why'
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
 * Merges with a commit of its own, which it gives, and has the base branch checked out then. A merge that fails leaves that one as it
 * was.
 */
export async function mergeBranch(
  handle: CheckoutHandle,
  { branch, base, paragraphs, again }: BranchMerge,
): Promise<string | null> {
  // What the base branch has already doesn't get there by this: its next push says what the user can do about it.
  const held = await secretToHoldBack(handle, localRef(branch), localRef(base))
  if (held) throw new GitError(`${held.what}. ${branch} isn’t merged until its commits are without it.`)
  const merge = async (place: CheckoutHandle) => {
    await goTo(place, base)
    return mergeHere(place, localRef(branch), branch, paragraphs)
  }
  // Until then the base branch lacks the branch's files: in the folder, whoever has one of them open would see it vanish.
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
      : `Couldn’t merge ${branch} into ${base}: ${whyFailed(merged)}`,
    conflicts.length > 0,
  )
}

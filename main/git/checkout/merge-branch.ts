import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { unmergedPaths } from '../commands/unmerged-paths'
import { why } from '../commands/why'
import { beforeMerge } from './before-merge'

export interface BranchMerge {
  branch: string
  /** What is checked out. */
  base: string
  paragraphs: string[]
  /** What the user does once the conflicts are resolved: "retry". */
  again: string
}

/** Merges with a commit of its own, which it gives. A merge that fails leaves the base branch as it was. */
export async function mergeBranch(
  handle: CheckoutHandle,
  { branch, base, paragraphs, again }: BranchMerge,
): Promise<string | null> {
  await beforeMerge(handle, localRef(branch))
  const text = paragraphs.flatMap(paragraph => ['-m', paragraph])
  const args = [...(await identity(handle)), 'merge', '--no-ff', '--quiet', ...text, localRef(branch)]
  const merged = await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (merged.code === 0) return sha(handle, 'HEAD')
  const conflicts = await unmergedPaths(handle)
  await git(handle, ['merge', '--abort'])
  throw new GitError(
    conflicts.length
      ? `${branch} conflicts with ${base} in ${someOf(conflicts)}. Resolve it in ${handle.display}, then ${again}.`
      : `Couldn’t merge ${branch} into ${base}: ${why(merged)}`,
  )
}

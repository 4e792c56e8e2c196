// The branch that all work ends up on: which one it is, and moving branches forward.

import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { localRef, remoteRef } from '../commands/refs'
import { validBranch } from '../commands/valid-branch'
import { why } from '../commands/why'
import { ensureMergeIsSafe } from './before-merge'
import { withLocalChanges } from './with-local-changes'

/**
 * The wanted branch if it exists, else the remote's default branch or the one that is checked out. Where there is none of them,
 * the wanted name all the same, or "main" when no branch can have it.
 */
export async function resolveBase(handle: CheckoutHandle, wantedBranch: string): Promise<string> {
  const isValid = await validBranch(handle, wantedBranch)
  const { local, remote } = await tipsOf(handle, wantedBranch)
  if (isValid && (local || remote)) return wantedBranch
  for (const branch of [await defaultBranch(handle), await currentBranch(handle)]) {
    if (branch && (await validBranch(handle, branch))) return branch
  }
  return isValid ? wantedBranch : 'main'
}

/**
 * Moves a branch forward to a commit: without `tip`, to where it is on the remote. Throws when that fails, or when local
 * changes no longer fit and stay in git's stash.
 */
export async function fastForward(
  handle: CheckoutHandle,
  branch: string,
  tip = remoteRef(branch),
): Promise<void> {
  if ((await currentBranch(handle)) === branch) {
    await ensureMergeIsSafe(handle, tip)
    const args = ['merge', '--ff-only', '--quiet', '--no-overwrite-ignore', tip]
    const wording = { doing: `catching up with origin/${branch}`, done: `Caught up with origin/${branch}` }
    const moved = await withLocalChanges(handle, wording, () =>
      git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS }),
    )
    if (moved.code !== 0) throw new GitError(why(moved))
    return
  }
  // Unlike a plain move of the branch, this refuses one that is checked out in another work tree.
  await must(handle, ['fetch', '--quiet', '--no-recurse-submodules', '.', `${tip}:${localRef(branch)}`])
}

/** What the remote calls its default branch; null when it doesn't say, or names one that is gone. */
async function defaultBranch(handle: CheckoutHandle): Promise<string | null> {
  const { code, stdout } = await git(handle, ['symbolic-ref', '--quiet', remoteRef('HEAD')])
  const ref = stdout.trim()
  return code === 0 && (await hasRef(handle, ref)) ? ref.slice(remoteRef('').length) : null
}

// The branch that all work ends up on: which one it is, and keeping it level with the remote.

import { OS } from '../../core/platform'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { localRef, remoteRef } from '../commands/refs'
import { validBranch } from '../commands/valid-branch'
import { why } from '../commands/why'
import { mergeHere } from './merge-here'
import { ensureDiskSpace } from './must-fit'
import { goTo } from './switch-to'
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

/** Gives the local base branch everything that the remote one has. Throws when the two don't go together. */
export async function syncBase(handle: CheckoutHandle, base: string): Promise<void> {
  const remote = remoteRef(base)
  const difference = await aheadBehind(handle, localRef(base), remote)
  if (difference?.behind === 0) return
  if (difference?.ahead === 0) return fastForward(handle, base)

  if (!difference) {
    const tips = await tipsOf(handle, base)
    if (tips.remote && !tips.local) await must(handle, ['branch', '--quiet', '--track', base, remote])
    return
  }

  // Both sides have commits of their own.
  await goTo(handle, base)
  const merged = await mergeHere(handle, remote, `origin/${base}`, [
    `Merge remote-tracking branch 'origin/${base}'`,
  ])
  if (merged.code === 0) return
  throw new GitError(
    `${base} changed on the remote and doesn’t merge cleanly with ${OS.thisDevice}’s: ${why(merged)}`,
  )
}

/** Checks the base branch out, level with the remote one. */
export async function goToBase(handle: CheckoutHandle, base: string): Promise<void> {
  await syncBase(handle, base)
  await goTo(handle, base)
}

/** Moves a branch forward when all that it lacks is on the remote. It stays where it is in every other case. */
export async function catchUp(handle: CheckoutHandle, branch: string): Promise<void> {
  const difference = await aheadBehind(handle, localRef(branch), remoteRef(branch))
  if (difference?.ahead === 0 && difference.behind > 0) await fastForward(handle, branch).catch(() => {})
}

/**
 * Moves a branch to where it is on the remote. Throws when that fails, or when local changes no longer fit and stay in
 * git's stash.
 */
export async function fastForward(handle: CheckoutHandle, branch: string): Promise<void> {
  const remote = remoteRef(branch)
  if ((await currentBranch(handle)) === branch) {
    await ensureDiskSpace(handle, remote)
    const args = ['merge', '--ff-only', '--quiet', '--no-overwrite-ignore', remote]
    const wording = { doing: `catching up with origin/${branch}`, done: `Caught up with origin/${branch}` }
    const moved = await withLocalChanges(handle, wording, () =>
      git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS }),
    )
    if (moved.code !== 0) throw new GitError(why(moved))
    return
  }
  // Unlike a plain move of the branch, this refuses one that is checked out in another work tree.
  await must(handle, ['fetch', '--quiet', '--no-recurse-submodules', '.', `${remote}:${localRef(branch)}`])
}

/** What the remote calls its default branch; null when it doesn't say, or names one that is gone. */
async function defaultBranch(handle: CheckoutHandle): Promise<string | null> {
  const { code, stdout } = await git(handle, ['symbolic-ref', '--quiet', remoteRef('HEAD')])
  const ref = stdout.trim()
  return code === 0 && (await hasRef(handle, ref)) ? ref.slice(remoteRef('').length) : null
}

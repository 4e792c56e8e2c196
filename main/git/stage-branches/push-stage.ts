import { resolveBase } from '../checkout/base-branch'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git } from '../commands/git'
import { isAncestor } from '../commands/is-ancestor'
import { keptBranch } from '../commands/keep-commits'
import { PUSH_TIMEOUT_MS, push, remoteMoved } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { landed } from './landed'
import type { StageTarget } from './records'

/**
 * Pushes a stage branch. Null on success, else the reason. A remote branch from an earlier round, whose work has
 * reached the base branch, gives way; one that holds anything else never does.
 */
export async function pushStage(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
): Promise<string | null> {
  const reason = await push(handle, branch)
  if (!reason || !remoteMoved(reason) || (await fetch(handle))) return reason
  const old = await sha(handle, remoteRef(branch))
  const base = await resolveBase(handle, target.project.facts.branch)
  if (!old || !(await landed(handle, target, old, base))) return reason
  if (!(await isAncestor(handle, old, remoteRef(base)))) {
    // The remote has these very commits on no other branch: they stay there under a name of their own.
    const args = ['push', '--quiet', 'origin', `${old}:${localRef(keptBranch(old))}`]
    if ((await git(handle, args, { timeoutMs: PUSH_TIMEOUT_MS })).code !== 0) return reason
  }
  return push(handle, branch, old)
}

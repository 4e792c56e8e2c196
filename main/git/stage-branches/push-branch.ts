import { resolveBase } from '../checkout/base-branch'
import { pushBase } from '../checkout/publish-base'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { hasRemote } from '../commands/has-remote'
import { push, remoteMoved } from '../commands/push'
import { remoteRef } from '../commands/refs'
import { mergeRemoteBranch } from './join-remote'
import type { StageTarget } from './records'

/**
 * Pushes a branch. When others have pushed to it meanwhile, merges that first. In conflicts of the files in `generatedPaths`,
 * the version here wins. Null on success, else why it failed.
 */
export async function pushBranch(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  generatedPaths?: readonly string[],
): Promise<string | null> {
  const reason = await pushWithoutMerging(handle, target, branch)
  if (!reason || !remoteMoved(reason)) return reason
  const fetchProblem = await fetch(handle)
  if (fetchProblem) return reason

  try {
    return (await mergeRemoteBranch(handle, target, branch, generatedPaths))
      ? await push(handle, branch)
      : reason
  } catch (error) {
    return messageOf(error)
  }
}

/**
 * Pushes a branch as it is. Null on success, and where there is no remote; else why it failed: the remote's branch may have
 * commits that this one lacks.
 */
export async function pushWithoutMerging(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
): Promise<string | null> {
  if (!(await hasRemote(handle))) return null
  // An empty remote takes the first branch that is pushed for its default. So that has to be the base branch.
  const base = await resolveBase(handle, target.project.facts.branch)
  if (!(await hasRef(handle, remoteRef(base)))) {
    const refused = await pushBase(handle, base).then(() => null, messageOf)
    if (refused !== null) return refused
    if (!(await hasRef(handle, remoteRef(base)))) {
      return `${base} isn’t on the remote yet. It gets there with the first approval, and this branch with it.`
    }
  }
  return push(handle, branch)
}

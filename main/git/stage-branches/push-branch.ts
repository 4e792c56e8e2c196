import { resolveBase } from '../checkout/base-branch'
import { pushBase } from '../checkout/publish-base'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { hasRef } from '../commands/has-ref'
import { push, remoteMoved } from '../commands/push'
import { remoteRef } from '../commands/refs'
import { mergeRemoteBranch } from './join-remote'
import type { StageTarget } from './records'

/** Pushes a branch, together with what others have pushed to it meanwhile. Null on success, else the reason. */
export async function pushBranch(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  made?: readonly string[],
): Promise<string | null> {
  const reason = await pushWithoutMerging(handle, target, branch)
  if (!reason || !remoteMoved(reason) || (await fetch(handle))) return reason
  try {
    return (await mergeRemoteBranch(handle, target, branch, made)) ? await push(handle, branch) : reason
  } catch (error) {
    return messageOf(error)
  }
}

/** Pushes a branch as it is here. Refused when the remote's has commits that this one lacks. */
export async function pushWithoutMerging(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
): Promise<string | null> {
  // A service takes the first branch that it gets for the one that everybody begins with.
  const base = await resolveBase(handle, target.project.facts.branch)
  const first = (await hasRef(handle, remoteRef(base))) ? null : pushBase(handle, base, target.project)
  const refused = await first?.then(() => null, messageOf)
  return refused ?? push(handle, branch)
}

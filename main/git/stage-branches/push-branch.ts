import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { messageOf } from '../commands/git-error'
import { push, remoteMoved } from '../commands/push'
import { joinRemote } from './join-remote'
import type { StageTarget } from './records'

/** Pushes a branch, together with what others have pushed to it meanwhile. Null on success, else the reason. */
export async function pushBranch(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  made?: readonly string[],
): Promise<string | null> {
  const reason = await push(handle, branch)
  if (!reason || !remoteMoved(reason) || (await fetch(handle))) return reason
  try {
    return (await joinRemote(handle, target, branch, made)) ? await push(handle, branch) : reason
  } catch (error) {
    return messageOf(error)
  }
}

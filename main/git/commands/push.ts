import { type CheckoutHandle, git } from './git'
import { localRef } from './refs'
import { why } from './why'

export const PUSH_TIMEOUT_MS = 180_000

/** Null on success, else the reason. The remote refuses when it has what this side lacks: nothing is ever forced. */
export async function push(handle: CheckoutHandle, branch: string): Promise<string | null> {
  const ref = localRef(branch)
  const args = ['push', '--quiet', '--set-upstream', 'origin', `${ref}:${ref}`]
  const result = await git(handle, args, { timeoutMs: PUSH_TIMEOUT_MS })
  return result.code === 0 ? null : why(result)
}

/** The remote has commits that this side lacks. */
export const remoteMoved = (reason: string): boolean =>
  /rejected|non-fast-forward|fetch first|stale info/i.test(reason)

import { type CheckoutHandle, git } from './git'
import { localRef } from './refs'
import { why } from './why'

export const PUSH_TIMEOUT_MS = 180_000

/**
 * Null on success, else the reason. `replacing` is the commit that the remote branch may be taken from; without it
 * the remote keeps whatever the local branch lacks, and refuses.
 */
export async function push(
  handle: CheckoutHandle,
  branch: string,
  replacing?: string,
): Promise<string | null> {
  const ref = localRef(branch)
  const lease = replacing ? [`--force-with-lease=${ref}:${replacing}`] : []
  const args = ['push', '--quiet', '--set-upstream', ...lease, 'origin', `${ref}:${ref}`]
  const result = await git(handle, args, { timeoutMs: PUSH_TIMEOUT_MS })
  return result.code === 0 ? null : why(result)
}

/** The remote has commits that this side lacks. */
export const remoteMoved = (reason: string): boolean =>
  /rejected|non-fast-forward|fetch first|stale info/i.test(reason)

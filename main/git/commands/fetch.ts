import { type CheckoutHandle, git } from './git'
import { why } from './why'

export const FETCH_TIMEOUT_MS = 90_000

/** Null on success, else the reason, which callers take for being offline. */
export async function fetch(handle: CheckoutHandle, timeoutMs = FETCH_TIMEOUT_MS): Promise<string | null> {
  const args = ['fetch', '--prune', '--quiet', '--no-recurse-submodules', 'origin']
  const result = await git(handle, args, { timeoutMs })
  return result.code === 0 ? null : why(result)
}

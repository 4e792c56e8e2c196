import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { sha } from './sha'

/**
 * Moves all local changes into a stash entry of the user's repository, new files included. Gives the entry's commit,
 * null when there was nothing to move.
 */
export async function stash(handle: CheckoutHandle, label: string): Promise<string | null> {
  const before = await sha(handle, 'refs/stash')
  const args = ['stash', 'push', '--include-untracked', '--quiet', '--message', `plovin: ${label}`]
  await must(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const entry = await sha(handle, 'refs/stash')
  return entry === before ? null : entry
}

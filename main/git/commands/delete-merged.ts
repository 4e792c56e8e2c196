import { type CheckoutHandle, git } from './git'
import { isAncestor } from './is-ancestor'
import { PUSH_TIMEOUT_MS } from './push'
import { localRef, remoteRef } from './refs'
import { sha } from './sha'

/**
 * Deletes a branch here and on the remote once the base branch has everything of it. What somebody pushed to it since
 * then keeps it alive.
 */
export async function deleteMerged(handle: CheckoutHandle, branch: string, base: string): Promise<void> {
  if (branch === base) return
  if (await isAncestor(handle, localRef(branch), localRef(base))) {
    await git(handle, ['branch', '--quiet', '-D', branch])
  }
  const remote = await sha(handle, remoteRef(branch))
  if (!remote || !(await isAncestor(handle, remote, remoteRef(base)))) return
  const lease = `--force-with-lease=${localRef(branch)}:${remote}`
  await git(handle, ['push', '--quiet', lease, 'origin', `:${localRef(branch)}`], {
    timeoutMs: PUSH_TIMEOUT_MS,
  })
}

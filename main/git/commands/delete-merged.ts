import { type CheckoutHandle, git } from './git'
import { isAncestor } from './is-ancestor'
import { PUSH_TIMEOUT_MS } from './push'
import { localRef, remoteRef } from './refs'
import { sha } from './sha'

/**
 * Deletes a branch here and on the remote, each only when the base branch has all of its commits. So a branch that somebody
 * has pushed to since it was merged stays.
 */
export async function deleteMerged(handle: CheckoutHandle, branch: string, base: string): Promise<void> {
  if (branch === base) return
  if (await isAncestor(handle, localRef(branch), localRef(base))) {
    await git(handle, ['branch', '--quiet', '-D', branch])
  }
  const remote = await sha(handle, remoteRef(branch))
  if (!remote || !(await isAncestor(handle, remote, remoteRef(base)))) return
  // Refused when somebody pushes to the branch in this moment.
  const lease = `--force-with-lease=${localRef(branch)}:${remote}`
  await git(handle, ['push', '--quiet', lease, 'origin', `:${localRef(branch)}`], {
    timeoutMs: PUSH_TIMEOUT_MS,
  })
}

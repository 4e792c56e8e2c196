import { type CheckoutHandle, git, gitOrThrow } from './git'
import { hasRef } from './has-ref'
import { isAncestor } from './is-ancestor'
import { isWorkBranch } from './is-work-branch'
import { keptBranch } from './keep-commits'
import { localRef, remoteRef } from './refs'
import { sha } from './sha'
import { whyFailed } from './why'

export const FETCH_TIMEOUT_MS = 90_000

/** Null on success, else the reason, which callers take for being offline. */
export async function fetch(handle: CheckoutHandle, timeoutMs = FETCH_TIMEOUT_MS): Promise<string | null> {
  const defaultTip = await sha(handle, remoteRef('HEAD'))
  const args = ['fetch', '--prune', '--quiet', '--no-recurse-submodules', 'origin']
  const result = await git(handle, args, { timeoutMs })
  if (result.code !== 0) return whyFailed(result)
  await followRenamed(handle, defaultTip, timeoutMs)
  return null
}

/**
 * Somebody may have renamed the remote's default branch. The one here gets the new name, too, with all that nobody has pushed yet: under
 * the old one, the next push would make that branch anew. `known` is its last commit there before.
 */
async function followRenamed(
  handle: CheckoutHandle,
  oldTip: string | null,
  timeoutMs: number,
): Promise<void> {
  const head = remoteRef('HEAD')
  if (await hasRef(handle, head)) return
  const oldName = (await git(handle, ['symbolic-ref', '--quiet', head])).stdout
    .trim()
    .slice(remoteRef('').length)
  const remoteHead =
    oldName && (await git(handle, ['ls-remote', '--symref', 'origin', 'HEAD'], { timeoutMs })).stdout
  const [, newName] = /^ref: refs\/heads\/(\S+)\tHEAD$/m.exec(remoteHead) ?? []
  // One that was made anew takes the first branch that it gets for the default one, and that may be a stage's.
  if (!newName || !(await hasRef(handle, remoteRef(newName))) || (await isWorkBranch(newName))) return
  // A stage goes on under its own name, and a branch that lacks what the old one had there isn't that one.
  const isRenamed =
    !(await isWorkBranch(oldName)) && (!oldTip || (await isAncestor(handle, oldTip, remoteRef(newName))))
  const localTip = isRenamed ? await sha(handle, localRef(oldName)) : null
  const localName = localTip && (await hasRef(handle, localRef(newName))) ? keptBranch(localTip) : newName
  // Somebody may be rebasing it. The next fetch tries again.
  if (localTip && (await git(handle, ['branch', '--move', oldName, localName])).code !== 0) return
  if (localName === newName) {
    await git(handle, ['branch', '--quiet', `--set-upstream-to=origin/${newName}`, newName])
  }
  await gitOrThrow(handle, ['symbolic-ref', head, remoteRef(newName)])
}

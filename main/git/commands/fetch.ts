import { type CheckoutHandle, git, must } from './git'
import { hasRef } from './has-ref'
import { isAncestor } from './is-ancestor'
import { isWorkBranch } from './is-work-branch'
import { keptBranch } from './keep-commits'
import { localRef, remoteRef } from './refs'
import { sha } from './sha'
import { why } from './why'

export const FETCH_TIMEOUT_MS = 90_000

/** Null on success, else the reason, which callers take for being offline. */
export async function fetch(handle: CheckoutHandle, timeoutMs = FETCH_TIMEOUT_MS): Promise<string | null> {
  const known = await sha(handle, remoteRef('HEAD'))
  const args = ['fetch', '--prune', '--quiet', '--no-recurse-submodules', 'origin']
  const result = await git(handle, args, { timeoutMs })
  if (result.code !== 0) return why(result)
  await followRenamed(handle, known, timeoutMs)
  return null
}

/**
 * Somebody may have renamed the remote's default branch. The one here gets the new name, too, with all that nobody has pushed yet: under
 * the old one, the next push would make that branch anew. `known` is its last commit there before.
 */
async function followRenamed(handle: CheckoutHandle, known: string | null, timeoutMs: number): Promise<void> {
  const head = remoteRef('HEAD')
  if (await hasRef(handle, head)) return
  const before = (await git(handle, ['symbolic-ref', '--quiet', head])).stdout
    .trim()
    .slice(remoteRef('').length)
  const asked =
    before && (await git(handle, ['ls-remote', '--symref', 'origin', 'HEAD'], { timeoutMs })).stdout
  const [, now] = /^ref: refs\/heads\/(\S+)\tHEAD$/m.exec(asked) ?? []
  // One that was made anew takes the first branch that it gets for the default one, and that may be a stage's.
  if (!now || !(await hasRef(handle, remoteRef(now))) || (await isWorkBranch(now))) return
  // A stage goes on under its own name, and a branch that lacks what the old one had there isn't that one.
  const isRenamed =
    !(await isWorkBranch(before)) && (!known || (await isAncestor(handle, known, remoteRef(now))))
  const left = isRenamed ? await sha(handle, localRef(before)) : null
  const name = left && (await hasRef(handle, localRef(now))) ? keptBranch(left) : now
  // Somebody may be rebasing it. The next fetch tries again.
  if (left && (await git(handle, ['branch', '--move', before, name])).code !== 0) return
  if (name === now) await git(handle, ['branch', '--quiet', `--set-upstream-to=origin/${now}`, now])
  await must(handle, ['symbolic-ref', head, remoteRef(now)])
}

import { type CheckoutHandle, git, must } from './git'
import { hasRef } from './has-ref'
import { hasRemote } from './has-remote'
import { isAncestor } from './is-ancestor'
import { isWorkBranch } from './is-work-branch'
import { keptBranch } from './keep-commits'
import { localRef, remoteRef, waitingRef } from './refs'
import { sha } from './sha'
import { why } from './why'

export const FETCH_TIMEOUT_MS = 90_000

/**
 * Fetches from the remote, if there is one. Null when it went well, else why it failed, which callers take for being
 * offline.
 */
export async function fetch(handle: CheckoutHandle, timeoutMs = FETCH_TIMEOUT_MS): Promise<string | null> {
  if (!(await hasRemote(handle))) return null
  const defaultTip = await sha(handle, remoteRef('HEAD'))
  const args = ['fetch', '--prune', '--quiet', '--no-recurse-submodules', 'origin']
  const result = await git(handle, args, { timeoutMs })
  if (result.code !== 0) return why(result)
  await followRenamed(handle, defaultTip, timeoutMs)
  return null
}

/**
 * When somebody has renamed the remote's default branch, renames the local one as well, with its commits that nobody has
 * pushed yet. Under the old name, the next push would bring that branch back. `oldTip` is the default branch's last commit
 * on the remote before this fetch.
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
  // A remote that was made anew takes the first branch that is pushed for its default, and that may be a stage's.
  if (!newName || !(await hasRef(handle, remoteRef(newName))) || (await isWorkBranch(newName))) return

  // Branches of stages keep their names, and a new default that lacks the old one's commits is another branch.
  const isRenamed =
    !(await isWorkBranch(oldName)) && (!oldTip || (await isAncestor(handle, oldTip, remoteRef(newName))))
  const localTip = isRenamed ? await sha(handle, localRef(oldName)) : null
  // When a local branch has the new name already, the old one is kept under a name of its own.
  const localName = localTip && (await hasRef(handle, localRef(newName))) ? keptBranch(localTip) : newName
  // Fails while somebody is rebasing the branch. The next fetch tries again.
  if (localTip && (await git(handle, ['branch', '--move', oldName, localName])).code !== 0) return
  const waiting = isRenamed ? await sha(handle, waitingRef(oldName)) : null
  if (waiting && !(await hasRef(handle, waitingRef(newName)))) {
    const renamed = `create ${waitingRef(newName)} ${waiting}\ndelete ${waitingRef(oldName)}\n`
    await must(handle, ['update-ref', '--stdin'], { input: renamed })
  }
  if (localName === newName) {
    await git(handle, ['branch', '--quiet', `--set-upstream-to=origin/${newName}`, newName])
  }
  await must(handle, ['symbolic-ref', head, remoteRef(newName)])
}

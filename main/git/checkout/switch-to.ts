// Switches branches without losing anything: neither the user's uncommitted changes nor commits that no branch holds.

import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { keepCommits } from '../commands/keep-commits'
import { stash } from '../commands/stash'
import { unstash } from '../commands/unstash'
import { why } from '../commands/why'
import { mustFit } from './must-fit'

const BLOCKED = /overwritten|local changes|untracked working tree files/i

/**
 * `args` are those of `git switch`, the branch or start point last; `label` names the target in messages. Local
 * changes that are in the way come along.
 */
export async function switchTo(handle: CheckoutHandle, args: string[], label: string): Promise<void> {
  await mustFit(handle, args.at(-1) ?? label)
  const change = () =>
    // Files that git ignores may be the only ones of their kind: an ".env" with keys in it.
    git(handle, ['switch', '--quiet', '--no-overwrite-ignore', ...args], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const refused = (result: Parameters<typeof why>[0]) =>
    new GitError(`Couldn’t switch to ${label}: ${why(result)}`)

  const first = await change()
  if (first.code === 0) return
  if (!BLOCKED.test(first.stderr + first.stdout)) throw refused(first)
  const entry = await stash(handle, `before switching to ${label}`)
  const second = entry ? await change() : first
  const back = !entry || (await unstash(handle, entry))
  if (second.code !== 0) throw refused(second)
  if (!back) {
    throw new GitError(
      `Switched to ${label}, but the local changes didn’t apply on it; they’re kept in git stash (${handle.display}).`,
    )
  }
}

/** Goes to an existing branch, unless it is checked out already. */
export async function goTo(handle: CheckoutHandle, branch: string): Promise<void> {
  const current = await currentBranch(handle)
  if (current === branch) return
  if (!current) await keepCommits(handle, 'HEAD')
  await switchTo(handle, [branch], branch)
}

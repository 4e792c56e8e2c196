// Switches branches without losing anything: neither the user's uncommitted changes nor commits that no branch holds.

import { tildify } from '../../core/process'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { keepCommits } from '../commands/keep-commits'
import { localRef } from '../commands/refs'
import { why } from '../commands/why'
import { ensureNoConflicts } from './must-be-idle'
import { ensureDiskSpace } from './must-fit'
import { withLocalChanges } from './with-local-changes'

/**
 * Runs `git switch` with these arguments, the last of which is the branch or start point. `label` names the target in
 * messages. Local changes come along, also those that are in the way.
 */
export async function switchTo(handle: CheckoutHandle, args: string[], label: string): Promise<void> {
  const [option, created = ''] = args
  if (option === '--force-create') await ensureNotElsewhere(handle, created)
  await ensureDiskSpace(handle, args.at(-1) ?? label)
  const runSwitch = () =>
    // Ignored files aren't overwritten: an ".env" with keys may be the only copy.
    git(handle, ['switch', '--quiet', '--no-overwrite-ignore', ...args], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const wording = { doing: `switching to ${label}`, done: `Switched to ${label}` }
  const result = await withLocalChanges(handle, wording, runSwitch)
  if (result.code === 0) return
  await ensureNoConflicts(handle)
  throw new GitError(`Couldn’t switch to ${label}: ${why(result)}`)
}

/** Throws when the branch is checked out in another work tree: older versions of git would move it under whoever works there. */
async function ensureNotElsewhere(handle: CheckoutHandle, branch: string): Promise<void> {
  if ((await currentBranch(handle)) === branch) return
  const place = (await must(handle, ['for-each-ref', '--format=%(worktreepath)', localRef(branch)])).trim()
  if (!place) return
  throw new GitError(
    `${branch} is checked out in ${tildify(place)}. Switch to another branch there, then retry.`,
  )
}

/** Goes to an existing branch, unless it is checked out already. */
export async function goTo(handle: CheckoutHandle, branch: string): Promise<void> {
  const current = await currentBranch(handle)
  if (current === branch) return
  // Commits without a branch would be lost.
  if (!current) await keepCommits(handle, 'HEAD')
  await switchTo(handle, [branch], branch)
}

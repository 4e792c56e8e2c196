// Finds the one commit that has all of a stage's work, for an approval to name.

import { mustBeIdle } from '../checkout/must-be-idle'
import { onBranch } from '../checkout/on-branch'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import type { CheckoutHandle } from '../commands/git'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { mergeRemoteBranch } from './join-remote'
import { keepDocumentsOf } from './leave'
import { branchOf } from './names'
import type { StageTarget } from './records'

/**
 * Commits what the user has written into the stage's documents, and joins what others have pushed to its branch, as last
 * fetched. Throws when the two don't go together. `generatedPaths` are files whose version here wins in conflicts.
 *
 * Gives the commit, and behind it, when that one still has to be pushed, the last of its commits that the remote has: as
 * much can be merged on other computers until then. The list is empty when the stage has no branch.
 */
export async function nameCommit(
  handle: CheckoutHandle,
  target: StageTarget,
  generatedPaths?: readonly string[],
): Promise<string[]> {
  const branch = await branchOf(handle, target)
  const { remote, current } = await tipsOf(handle, branch)
  if (current) {
    await mustBeIdle(handle)
    await keepDocumentsOf(handle, target)
  }

  // Null: the branch is only here, or only on the remote.
  const difference = await aheadBehind(handle, localRef(branch), remoteRef(branch))
  if (difference?.behind && !difference.ahead) return remote ? [remote] : []
  // Without such a merge, the remote's branch is left from an earlier round.
  const hasTheirs =
    !difference?.behind ||
    (await onBranch(handle, branch, place => mergeRemoteBranch(place, target, branch, generatedPaths)))
  const commits = [await sha(handle, localRef(branch)), hasTheirs ? remote : null]
  return [...new Set(commits)].filter(commit => commit !== null)
}

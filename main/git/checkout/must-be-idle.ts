import { join } from 'node:path'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { unmergedPaths } from '../commands/unmerged-paths'
import { exists } from '../exists'

/** What git leaves in its folder while something is unfinished. */
const UNFINISHED = {
  MERGE_HEAD: 'merge',
  CHERRY_PICK_HEAD: 'cherry-pick',
  REVERT_HEAD: 'revert',
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
}

/**
 * Before anything is committed or merged: committing would take half-resolved conflicts for the work, and giving up a
 * merge of our own would throw the user's away.
 */
export async function mustBeIdle(handle: CheckoutHandle): Promise<void> {
  await ensureNothingUnfinished(handle)
  await ensureNoConflicts(handle)
}

/** The part of it that costs next to nothing. */
export async function ensureNothingUnfinished({ gitDir, display }: CheckoutHandle): Promise<void> {
  for (const [mark, what] of Object.entries(UNFINISHED)) {
    if (await exists(join(gitDir, mark))) {
      throw new GitError(`A ${what} is unfinished in ${display}. Finish or abort it there, then retry.`)
    }
  }
}

/** A stash that was applied leaves nothing but conflicts. */
export async function ensureNoConflicts(handle: CheckoutHandle): Promise<void> {
  const conflicts = await unmergedPaths(handle)
  if (conflicts.length) {
    throw new GitError(
      `${someOf(conflicts)} has conflicts in ${handle.display}. Resolve them there, then retry.`,
    )
  }
}

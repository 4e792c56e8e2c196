// Checks that nothing is unfinished in a repository: no merge, no rebase, no conflict.

import { join } from 'node:path'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { someOf } from '../commands/some-of'
import { unmergedPaths } from '../commands/unmerged-paths'
import { exists } from '../exists'

/** Files that git keeps in its folder while a command is unfinished, and what that command is called. */
const UNFINISHED = {
  MERGE_HEAD: 'merge',
  CHERRY_PICK_HEAD: 'cherry-pick',
  REVERT_HEAD: 'revert',
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
}

/**
 * Throws while something is unfinished. Called before each commit and merge: a commit would have half-resolved conflicts in
 * it, and aborting the application's merge would abort the user's.
 */
export async function mustBeIdle(handle: CheckoutHandle): Promise<void> {
  await ensureNothingUnfinished(handle)
  await ensureNoConflicts(handle)
}

/** Throws while a merge, rebase, cherry-pick or revert is unfinished. Starts no program, so it costs next to nothing. */
export async function ensureNothingUnfinished({ gitDir, display }: CheckoutHandle): Promise<void> {
  for (const [file, command] of Object.entries(UNFINISHED)) {
    if (await exists(join(gitDir, file))) {
      throw new GitError(
        `A ${command} is unfinished in ${display}. Finish it there (“git ${command} --continue”) or abort it (“git ${command} --abort”), then retry.`,
      )
    }
  }
}

/** Throws while files have conflicts. A stash that was applied leaves them without any other trace. */
export async function ensureNoConflicts(handle: CheckoutHandle): Promise<void> {
  const conflicts = await unmergedPaths(handle)
  if (conflicts.length) {
    throw new GitError(
      `${someOf(conflicts)} has conflicts in ${handle.display}. Resolve them there, then retry.`,
    )
  }
}

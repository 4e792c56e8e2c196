// Files that can't be merged by lines, like a drawing: of two versions one wins, and neither may get lost.

import { changedFiles } from '../commands/changed-files'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { PRODUCT } from '../commands/identity'
import { keepCommits } from '../commands/keep-commits'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { landed } from '../stage-branches/landed'
import type { StageTarget } from '../stage-branches/records'

export interface RivalVersion {
  /** Who has committed it. Null: nobody knows. */
  by: string | null
}

/** What others have pushed of a file that was changed here as well. */
export async function rivalVersion(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  path: string,
): Promise<RivalVersion | null> {
  await fetch(handle)
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  // What an earlier round left on the remote is nobody's new work.
  if (!(await sha(handle, theirs)) || (await landed(handle, target, theirs, branch))) return null
  const author = await lastAuthor(handle, `${ours}..${theirs}`, path)
  if (!author) return null
  const isChangedHere =
    (await changedFiles(handle, [path])).length > 0 ||
    (await lastAuthor(handle, `${theirs}..${ours}`, path)) !== null
  // People who haven't told git their name commit in the application's.
  return isChangedHere ? { by: author === PRODUCT ? null : author } : null
}

async function lastAuthor(handle: CheckoutHandle, range: string, path: string): Promise<string | null> {
  const found = await gitOrThrow(handle, ['log', '-1', '--format=%an', range, ...literalPaths([path])])
  return found.trim() || null
}

/** The branch goes on from what others have pushed. Its own commits get a name, so that they can be found again. */
export async function resetToRemote(handle: CheckoutHandle, branch: string): Promise<void> {
  await keepCommits(handle, 'HEAD', branch)
  // A file that was just put back looks changed until git has read it again.
  await git(handle, ['update-index', '-q', '--refresh'])
  await gitOrThrow(handle, ['reset', '--quiet', '--keep', remoteRef(branch)], {
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

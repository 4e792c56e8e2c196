// For files that can't be merged line by line, like a drawing: finds out whether two people have changed one, and takes
// over the other's version without losing the own one.

import { changedFiles } from '../commands/changed-files'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { PRODUCT } from '../commands/identity'
import { keepCommits } from '../commands/keep-commits'
import { literalPaths } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { landed } from '../stage-branches/landed'
import type { StageTarget } from '../stage-branches/records'

export interface RivalVersion {
  /** The name of who has committed it. Null: they haven't told git their name. */
  by: string | null
}

/** Tells of a version that others have pushed, when the file was changed here as well. Null: there are no two versions. */
export async function rivalVersion(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  path: string,
): Promise<RivalVersion | null> {
  await fetch(handle)
  const ours = localRef(branch)
  const theirs = remoteRef(branch)
  // What an earlier approval has merged may still be on the remote branch. It is nobody's new work.
  if (!(await sha(handle, theirs)) || (await landed(handle, target, theirs, ours))) return null
  const author = await lastAuthor(handle, `${ours}..${theirs}`, path)
  if (!author) return null
  const isChangedHere =
    (await changedFiles(handle, [path])).length > 0 ||
    (await lastAuthor(handle, `${theirs}..${ours}`, path)) !== null
  // Commits of people who haven't told git their name have the application's.
  return isChangedHere ? { by: author === PRODUCT ? null : author } : null
}

/** Null: no commit of the range has changed the file. */
async function lastAuthor(handle: CheckoutHandle, range: string, path: string): Promise<string | null> {
  const author = await must(handle, ['log', '-1', '--format=%an', range, ...literalPaths([path])])
  return author.trim() || null
}

/** Moves the branch to where it is on the remote. Its own commits stay on a branch for lost commits. */
export async function resetToRemote(handle: CheckoutHandle, branch: string): Promise<void> {
  await keepCommits(handle, 'HEAD', localRef(branch))
  // Else git takes a file for changed that was just put back, until it has read it again.
  await git(handle, ['update-index', '-q', '--refresh'])
  await must(handle, ['reset', '--quiet', '--keep', remoteRef(branch)], {
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

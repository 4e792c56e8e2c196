// Keeps track of the merge of the base branch whose conflicts an agent resolves in the folder. Only the process that
// began it concludes it: after a crash it is given up, and merges that the user has begun are left alone.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { filesMergeWrites } from './before-merge'
import { moveToStash } from './move-to-stash'
import { readInside } from './read-inside'
import { bringStagedBack, setStagedAside } from './staged-aside'
import { uncommittedChanges } from './written'

export interface OwnMerge {
  /** The commit that is being merged. */
  theirs: string
  /** The files that had conflicts. Whoever runs `git merge` sets them, since only its answer tells. */
  conflicts: string[]
  /** All files that it has changed, those with conflicts among them. Set like `conflicts`. */
  files: string[]
}

/** The merges that this process has begun, by git folder. */
const ownMerges = new Map<string, OwnMerge>()

/** Names the merge, for the next start when the application is killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'merge')

/**
 * Called before `git merge`, so that a crash in between leaves no merge that nobody knows. What the user has staged comes back when
 * the merge has ended.
 */
export async function beginOwnMerge(handle: CheckoutHandle, theirs: string): Promise<OwnMerge> {
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), theirs)
  await setStagedAside(handle)
  const merge = { theirs, conflicts: [], files: [] }
  ownMerges.set(handle.gitDir, merge)
  return merge
}

export async function endOwnMerge(handle: CheckoutHandle): Promise<void> {
  await bringStagedBack(handle)
  ownMerges.delete(handle.gitDir)
  await rm(markFile(handle), { force: true })
}

/** The application's merge that is under way. Null: there is none, or it is the user's. */
export async function ownMerge(handle: CheckoutHandle): Promise<OwnMerge | null> {
  const merge = ownMerges.get(handle.gitDir)
  return merge && (await sha(handle, 'MERGE_HEAD')) === merge.theirs ? merge : null
}

/** Throws while files of the merge still have conflict markers. */
export async function ensureResolved({ dir }: CheckoutHandle, { conflicts }: OwnMerge): Promise<void> {
  const unresolved = await filesWithMarkers(dir, conflicts)
  if (unresolved.length) {
    throw new GitError(`${someOf(unresolved)} still has conflicts. Resolve them, then retry.`)
  }
}

export async function filesWithMarkers(dir: string, paths: string[]): Promise<string[]> {
  const texts = await Promise.all(paths.map(path => readInside(dir, path)))
  return paths.filter((_, index) => /^(?:<{7}|>{7})(?:\s|$)/m.test(texts[index] ?? ''))
}

/**
 * Moves what the application and its agents haven't committed into git's stash. A merge of the application's that is under way
 * is given up with it. What the user has changed stays in the folder. Gives the entry's name, or null when there was nothing.
 */
export async function stashOwnWork(
  handle: CheckoutHandle,
  label: string,
  merge: Pick<OwnMerge, 'files'> | null = null,
): Promise<string | null> {
  const { own } = await uncommittedChanges(handle)
  const files = [...new Set([...own, ...(merge?.files ?? [])])]
  const entry = files.length ? await moveToStash(handle, label, files, 'HEAD') : null
  // Ends the merge. Nothing was staged when it began, and the files stay as they are.
  if (merge) await must(handle, ['reset', '--quiet'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  return entry
}

/** Gives up a merge that a killed process has begun. What was resolved of it goes into git's stash. */
export async function recoverMerge(handle: CheckoutHandle): Promise<void> {
  if (ownMerges.has(handle.gitDir)) return
  const theirs = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (theirs === null) return
  if (theirs && (await sha(handle, 'MERGE_HEAD')) === theirs) {
    const files = await filesMergeWrites(handle, theirs)
    await stashOwnWork(handle, 'an unfinished merge', { files })
  }
  await endOwnMerge(handle)
}

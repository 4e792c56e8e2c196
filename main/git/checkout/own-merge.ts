// The merge of the base branch that an agent resolves in the folder. Only who began it may conclude it: what a process
// left that was killed is given up, and what the user has begun is theirs.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { stash } from '../commands/stash'
import { readInside } from './read-inside'

export interface OwnMerge {
  /** The commit that is being merged. */
  theirs: string
  /** The files that had conflicts. */
  conflicts: string[]
}

/** Those of this process, by repository. */
const ownMerges = new Map<string, OwnMerge>()

const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'merge')

/** Before the merge begins. */
export async function beginOwnMerge(handle: CheckoutHandle, theirs: string): Promise<OwnMerge> {
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), theirs)
  const merge = { theirs, conflicts: [] }
  ownMerges.set(handle.gitDir, merge)
  return merge
}

export async function endOwnMerge(handle: CheckoutHandle): Promise<void> {
  ownMerges.delete(handle.gitDir)
  await rm(markFile(handle), { force: true })
}

/** Null when no merge is under way, or one that isn't ours. */
export async function ownMerge(handle: CheckoutHandle): Promise<OwnMerge | null> {
  const merge = ownMerges.get(handle.gitDir)
  return merge && (await sha(handle, 'MERGE_HEAD')) === merge.theirs ? merge : null
}

/** Throws while conflicts are left in the files. */
export async function ensureResolved({ dir }: CheckoutHandle, { conflicts }: OwnMerge): Promise<void> {
  const left = await filesWithMarkers(dir, conflicts)
  if (left.length) throw new GitError(`${someOf(left)} still has conflicts. Resolve them, then retry.`)
}

export async function filesWithMarkers(dir: string, paths: string[]): Promise<string[]> {
  const texts = await Promise.all(paths.map(path => readInside(dir, path)))
  return paths.filter((_, at) => /^(?:<{7}|>{7})(?:\s|$)/m.test(texts[at] ?? ''))
}

/** What a killed process has begun goes, with all that was resolved, into git's stash. */
export async function recoverMerge(handle: CheckoutHandle): Promise<void> {
  if (ownMerges.has(handle.gitDir)) return
  const theirs = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (theirs === null) return
  if (theirs && (await sha(handle, 'MERGE_HEAD')) === theirs) await stash(handle, 'an unfinished merge')
  await endOwnMerge(handle)
}

// Merges or cherry-picks commits on the current branch. That is done in a spare work tree, and the folder gets
// only a finished outcome. In the folder, git would leave conflicts where somebody may be at work.

import type { ChildRunResult } from '../../core/process'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { unmergedPaths } from '../commands/unmerged-paths'
import { MARKS_AGENT } from '../commands/whose-commits'
import { ensureMergeIsSafe } from './before-merge'
import { withMergeHooks } from './merge-hooks'
import { beside, inSpareWorkTree, isSpareWorkTree, withAllFiles, withoutFilters } from './spare-work-tree'
import { type Wording, withLocalChanges } from './with-local-changes'

export interface MergeResult extends ChildRunResult {
  /** The files with conflicts. */
  conflicts: string[]
  /** One of the repository's own hooks has refused the merge. */
  isRefused?: boolean
}

/**
 * Merges a revision with a merge commit. `name` is what messages call it. A merge that fails leaves everything as it
 * was.
 */
export async function mergeHere(
  handle: CheckoutHandle,
  revision: string,
  name: string,
  paragraphs: string[],
  options: readonly string[] = [],
): Promise<MergeResult> {
  const text = paragraphs.flatMap(paragraph => ['-m', paragraph])
  const args = ['merge', '--no-ff', '--quiet', ...options, ...text, revision]
  const wording = { doing: `merging ${name}`, done: `Merged ${name}` }
  return applyBeside(handle, revision, args, wording)
}

/** Merges a revision into the commit `onto`, and gives the merge. No branch is moved. Null: it has failed. */
export const mergeOnto = (
  handle: CheckoutHandle,
  onto: string,
  revision: string,
  name: string,
  paragraphs: string[],
): Promise<MergeResult & { merge: string | null }> =>
  beside(handle, onto, async place => {
    const result = await mergeHere(place, revision, name, paragraphs)
    return { ...result, merge: result.code === 0 ? await sha(place, 'HEAD') : null }
  })

/** Cherry-picks one commit onto the current branch. */
export const cherryPickHere = (
  handle: CheckoutHandle,
  commit: string,
  wording: Wording,
): Promise<MergeResult> => applyBeside(handle, commit, ['cherry-pick', commit], wording)

/** Runs the git command `args` in a spare work tree, then moves the folder forward to its outcome. */
async function applyBeside(
  handle: CheckoutHandle,
  revision: string,
  args: string[],
  wording: Wording,
): Promise<MergeResult> {
  await ensureMergeIsSafe(handle, revision)

  const combineIn = async (place: CheckoutHandle) => {
    const withHooks = await withMergeHooks(place)
    const plain = await withoutFilters(withHooks ?? place)
    // Hooks and merge programs may read the repository's other files.
    const needsFiles = withHooks || (await usesMergePrograms(handle, revision))
    const result = await (needsFiles ? withAllFiles(plain, () => combine(plain, args)) : combine(plain, args))
    // Git's own failures end with another code, or with conflicts.
    return { ...result, isRefused: !!withHooks && result.code === 1 && !result.conflicts.length }
  }
  if (isSpareWorkTree(handle)) return combineIn(handle)

  const branch = await currentBranch(handle)
  const { newTip, ...result } = await inSpareWorkTree(handle, async place => ({
    ...(await combineIn(place)),
    newTip: await sha(place, 'HEAD'),
  }))
  if (result.code !== 0 || !newTip) return result

  const branchNow = await currentBranch(handle)
  if (branchNow !== branch) {
    throw new GitError(
      `${handle.display} was switched to ${branchNow ?? 'a single commit'} meanwhile. Retry.`,
    )
  }
  const moved = await withLocalChanges(handle, wording, () =>
    git(handle, [...FAST_FORWARD, newTip], { timeoutMs: WORK_TREE_TIMEOUT_MS }),
  )
  // Somebody has committed meanwhile, so it is done again on top of that.
  if (moved.code !== 0 && HAS_MOVED.test(moved.stderr)) return applyBeside(handle, revision, args, wording)
  return { ...moved, conflicts: [] }
}

/** The user's settings for merges apply to the merge itself, and would hinder this step. */
const WITHOUT_USER_OPTIONS = ['--no-squash', '--no-verify-signatures']
const FAST_FORWARD = ['merge', '--ff-only', '--quiet', '--no-overwrite-ignore', ...WITHOUT_USER_OPTIONS]
const HAS_MOVED = /not possible to fast-forward/i

/** Runs the command where the handle stands. When there are conflicts, it is aborted. */
async function combine(handle: CheckoutHandle, [command = '', ...options]: string[]): Promise<MergeResult> {
  const commitBefore = (await sha(handle, 'HEAD')) ?? ''
  const args = [...(await identity(handle)), command, ...options]
  // Without this committer, a copied or reverted commit would count as somebody's own.
  const env = command === 'merge' ? {} : MARKS_AGENT
  const result = await git(handle, args, { env, timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (result.code !== 0) {
    const conflicts = await unmergedPaths(handle)
    await git(handle, [command, '--abort'])
    return { ...result, conflicts }
  }

  const conflicts = command === 'merge' ? await mixedDesignFiles(handle, commitBefore) : []
  if (!conflicts.length) return { ...result, conflicts }
  await must(handle, ['reset', '--keep', '--quiet', commitBefore])
  return { ...result, code: 1, conflicts }
}

/**
 * Design files that a merge has mixed from both sides line by line. Such a file is one document, and half of one with
 * half of another may not even be readable.
 */
async function mixedDesignFiles(handle: CheckoutHandle, commitBefore: string): Promise<string[]> {
  const after = await sha(handle, 'HEAD')
  if (!after || after === commitBefore) return []
  const args = ['diff-tree', '-r', '-c', '--no-commit-id', '--name-only', '-z', after]
  return (await must(handle, args)).split('\0').filter(path => path.endsWith('.pen'))
}

/**
 * Whether one of the files is merged by a program from git's settings. Such a program may need the repository's other
 * files.
 */
async function usesMergePrograms(handle: CheckoutHandle, revision: string): Promise<boolean> {
  const { values } = await handle.settings()
  const programs = [...values].flatMap(([setting, programNames]) => {
    const name = /^merge\.(.+)\.driver$/s.exec(setting)?.[1]
    // The program "true" leaves our version of the file as it is, and reads nothing.
    return name && programNames.at(-1) !== 'true' ? name : []
  })
  if (!programs.length) return false
  const changed = await git(handle, ['diff', '--name-only', '--no-renames', '-z', `HEAD...${revision}`])
  const args = ['check-attr', '--stdin', '-z', 'merge']
  const { stdout } = await git(handle, args, { input: changed.stdout })
  // Git gives three values for each file: its path, "merge", and the name of the program.
  return stdout.split('\0').some((value, index) => index % 3 === 2 && programs.includes(value))
}

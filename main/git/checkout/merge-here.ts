// Merges, or copies a commit, into what is checked out. It is done beside the folder, which gets the outcome only when it is
// whole: git itself would leave conflicts where somebody may be at work, and take everybody's changes out of the folder and
// back when a single one is in its way.

import type { ChildRunResult } from '../../core/process'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { unmergedPaths } from '../commands/unmerged-paths'
import { MARKS_AGENT } from '../commands/whose-commits'
import { ensureMergeIsSafe } from './before-merge'
import { withMergeHooks } from './merge-hooks'
import { inSpareWorkTree, isSpareWorkTree, withAllFiles, withoutFilters } from './spare-work-tree'
import { type Wording, withLocalChanges } from './with-local-changes'

interface MergeResult extends ChildRunResult {
  /** The files that don't go together. */
  conflicts: string[]
}

/** Merges with a commit of its own. A merge that fails leaves everything as it was. */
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

/** Cherry-picks one commit onto the current branch. */
export const cherryPickHere = (
  handle: CheckoutHandle,
  commit: string,
  wording: Wording,
): Promise<MergeResult> => applyBeside(handle, commit, ['cherry-pick', commit], wording)

/** Reverts one commit on the current branch. */
export const revertHere = (handle: CheckoutHandle, commit: string, wording: Wording): Promise<MergeResult> =>
  applyBeside(handle, `${commit}^`, ['revert', '--no-edit', commit], wording)

async function applyBeside(
  handle: CheckoutHandle,
  revision: string,
  args: string[],
  wording: Wording,
): Promise<MergeResult> {
  await ensureMergeIsSafe(handle, revision)
  const combineIn = async (place: CheckoutHandle) => {
    const hooked = await withMergeHooks(place)
    const plain = await withoutFilters(hooked ?? place)
    return hooked || (await usesMergePrograms(handle, revision))
      ? withAllFiles(plain, () => combine(plain, args))
      : combine(plain, args)
  }
  if (isSpareWorkTree(handle)) return combineIn(handle)
  const branch = await currentBranch(handle)
  const { made, ...result } = await inSpareWorkTree(handle, async place => ({
    ...(await combineIn(place)),
    made: await sha(place, 'HEAD'),
  }))
  if (result.code !== 0 || !made) return result
  const now = await currentBranch(handle)
  if (now !== branch) {
    throw new GitError(`${handle.display} was switched to ${now ?? 'a single commit'} meanwhile. Retry.`)
  }
  const moved = await withLocalChanges(handle, wording, () =>
    git(handle, [...FORWARD, made], { timeoutMs: WORK_TREE_TIMEOUT_MS }),
  )
  // Somebody has committed meanwhile.
  if (moved.code !== 0 && HAS_MOVED.test(moved.stderr)) return applyBeside(handle, revision, args, wording)
  return { ...moved, conflicts: [] }
}

/** What the user has set for merges was heeded beside. */
const WITHOUT_USER_OPTIONS = ['--no-squash', '--no-verify-signatures']
const FORWARD = ['merge', '--ff-only', '--quiet', '--no-overwrite-ignore', ...WITHOUT_USER_OPTIONS]
const HAS_MOVED = /not possible to fast-forward/i

async function combine(handle: CheckoutHandle, [command = '', ...rest]: string[]): Promise<MergeResult> {
  const before = (await sha(handle, 'HEAD')) ?? ''
  const args = [...(await identity(handle)), command, ...rest]
  // A copy would take its committer for somebody who has made it themselves.
  const env = command === 'merge' ? {} : MARKS_AGENT
  const result = await git(handle, args, { env, timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (result.code !== 0) {
    const conflicts = await unmergedPaths(handle)
    await git(handle, [command, '--abort'])
    return { ...result, conflicts }
  }
  const conflicts = command === 'merge' ? await mixedDesignFiles(handle, before) : []
  if (!conflicts.length) return { ...result, conflicts }
  await gitOrThrow(handle, ['reset', '--keep', '--quiet', before])
  return { ...result, code: 1, conflicts }
}

/**
 * Design files that a merge has put together line by line. Each is one document, and half of one with half of another is
 * neither what was drawn nor always readable.
 */
async function mixedDesignFiles(handle: CheckoutHandle, before: string): Promise<string[]> {
  const after = await sha(handle, 'HEAD')
  if (!after || after === before) return []
  const args = ['diff-tree', '-r', '-c', '--no-commit-id', '--name-only', '-z', after]
  return (await gitOrThrow(handle, args)).split('\0').filter(path => path.endsWith('.pen'))
}

/** Whether a program that the user has set merges any of the files: it may need others of the repository, or be one of them. */
async function usesMergePrograms(handle: CheckoutHandle, revision: string): Promise<boolean> {
  const { values } = await handle.settings()
  const programs = [...values].flatMap(([setting, given]) => {
    const name = /^merge\.(.+)\.driver$/s.exec(setting)?.[1]
    return name && given.at(-1) !== 'true' ? name : []
  })
  if (!programs.length) return false
  const changed = await git(handle, ['diff', '--name-only', '--no-renames', '-z', `HEAD...${revision}`])
  const args = ['check-attr', '--stdin', '-z', 'merge']
  const { stdout } = await git(handle, args, { input: changed.stdout })
  // A path, "merge", and what is set for it.
  return stdout.split('\0').some((value, at) => at % 3 === 2 && programs.includes(value))
}

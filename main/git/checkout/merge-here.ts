import type { ChildRunResult } from '../../core/process'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { unmergedPaths } from '../commands/unmerged-paths'
import { beforeMerge } from './before-merge'
import { carryChanges } from './carry'

export interface MergeResult extends ChildRunResult {
  /** The files that don't go together. */
  conflicts: string[]
}

/** Merges into what is checked out, with a commit of its own. A merge that fails leaves everything as it was. */
export async function mergeHere(
  handle: CheckoutHandle,
  revision: string,
  name: string,
  paragraphs: string[],
  options: readonly string[] = [],
): Promise<MergeResult> {
  await beforeMerge(handle, revision)
  const text = paragraphs.flatMap(paragraph => ['-m', paragraph])
  const args = [...(await identity(handle)), 'merge', '--no-ff', '--quiet', ...options, ...text, revision]
  const wording = { doing: `merging ${name}`, done: `Merged ${name}` }
  return carryChanges(handle, wording, async () => {
    const before = (await sha(handle, 'HEAD')) ?? ''
    const result = await orGiveUp(handle, 'merge', args)
    const conflicts = result.code === 0 ? await mixedDesigns(handle, before) : []
    if (!conflicts.length) return result
    await must(handle, ['reset', '--keep', '--quiet', before])
    return { ...result, code: 1, conflicts }
  })
}

/**
 * Design files that a merge has put together line by line. Each is one document, and half of one with half of another is
 * neither what was drawn nor always readable.
 */
async function mixedDesigns(handle: CheckoutHandle, before: string): Promise<string[]> {
  const after = await sha(handle, 'HEAD')
  if (!after || after === before) return []
  const args = ['diff-tree', '-r', '-c', '--no-commit-id', '--name-only', '-z', after]
  return (await must(handle, args)).split('\0').filter(path => path.endsWith('.pen'))
}

export async function orGiveUp(
  handle: CheckoutHandle,
  command: 'merge' | 'cherry-pick',
  args: string[],
): Promise<MergeResult> {
  const result = await git(handle, args, { timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (result.code === 0) return { ...result, conflicts: [] }
  const conflicts = await unmergedPaths(handle)
  await git(handle, [command, '--abort'])
  return { ...result, conflicts }
}

import type { BranchTips } from '../commands/branch-tips'
import { type CheckoutHandle, git } from '../commands/git'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { mergeMarks } from './names'
import type { StageTarget } from './records'

export type Landing = 'merged' | 'replaced'

/**
 * Whether a stage branch's work has reached the base branch: "merged" with all its commits, "replaced" when a later
 * merge of the same stage took its place.
 */
export async function landed(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  ref: string,
  base: string,
): Promise<Landing | null> {
  const target = localRef(base)
  if (await isAncestor(handle, ref, target)) return 'merged'
  const times = await mergeTimes(handle, { project, stage }, `${ref}..${target}`)
  if (!times.length) return null
  const tip = await git(handle, ['log', '-1', '--format=%ct', ref])
  return tip.code === 0 && times.some(time => time >= Number(tip.stdout)) ? 'replaced' : null
}

/** Whether nothing of a branch is left to merge, neither here nor on the remote. */
export async function isSettled(
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  { local, remote }: Pick<BranchTips, 'local' | 'remote'>,
  base: string,
): Promise<boolean> {
  for (const tip of new Set([local, remote]))
    if (tip && !(await landed(handle, target, tip, base))) return false
  return true
}

/** Its branch may be gone since then: what lies in the folder is the user's own. */
export const wasMerged = async (
  handle: CheckoutHandle,
  target: Pick<StageTarget, 'project' | 'stage'>,
  base: string,
): Promise<boolean> => (await mergeTimes(handle, target, localRef(base))).length > 0

async function mergeTimes(
  handle: CheckoutHandle,
  { project, stage }: Pick<StageTarget, 'project' | 'stage'>,
  range: string,
): Promise<number[]> {
  const marks = mergeMarks(project, stage).map(mark => `--grep=${mark}`)
  const search = ['log', '--merges', '--format=%ct', '--fixed-strings', '--all-match', ...marks]
  const merges = await git(handle, [...search, range])
  return merges.stdout.split('\n').filter(Boolean).map(Number)
}

import { syncBase } from '../checkout/base-branch'
import { mergeBranch } from '../checkout/merge-branch'
import { pushBase } from '../checkout/publish-base'
import { repositories } from '../checkout-types'
import { deleteMerged } from '../commands/delete-merged'
import { ask, type CheckoutHandle } from '../commands/git'
import { only } from '../commands/pathspec'
import { localRef } from '../commands/refs'
import { record } from '../run-log'
import { landed } from './landed'
import { stageLabel, trailers } from './names'
import { pathsOf } from './paths'
import type { StageTarget } from './records'

interface MergeOptions {
  runId?: string | null
  /** Neither push nor delete anything. */
  local?: boolean
  /** The branch has the stage's documents as they were approved. */
  isApproved?: boolean
}

/** Brings a stage branch onto the base branch and publishes that. Throws on a conflict, the base being as before. */
export async function mergeInto(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  base: string,
  { runId, local = false, isApproved = false }: MergeOptions = {},
): Promise<void> {
  await syncBase(handle, base)
  const found = await landed(handle, target, localRef(branch), base)
  // "Replaced" goes by the clocks of several computers.
  const isMissing =
    found === 'replaced' && isApproved && (await hasOtherDocuments(handle, target, branch, base))
  const landing = isMissing ? null : found
  if (!landing) {
    const paragraphs = mergeMessage(target, branch, base)
    const sha = await mergeBranch(handle, { branch, base, paragraphs, again: 'retry' })
    await record(runId, { action: 'merge', branch, base, sha })
  }
  if (local) return
  const pushed = await pushBase(handle, base)
  if (pushed) await record(runId, { action: 'push', branch: pushed })
  if (landing !== 'replaced' && (await repositories().getDefaults()).deleteBranchAfterMerge)
    await deleteMerged(handle, branch, base)
}

async function hasOtherDocuments(
  handle: CheckoutHandle,
  { stage }: StageTarget,
  branch: string,
  base: string,
): Promise<boolean> {
  const paths = await pathsOf(handle, stage)
  const args = ['diff', '--quiet', localRef(base), localRef(branch), ...only(paths)]
  return paths.length > 0 && (await ask(handle, args)) === null
}

function mergeMessage({ project, stage }: StageTarget, branch: string, base: string): string[] {
  const day = stage.gate.approvedAt?.slice(0, 10)
  return [
    `Merge stage ${stageLabel(stage)} into ${base}`,
    `Stage ${stageLabel(stage)} was approved in Plovin Arbenza${day ? ` on ${day}` : ''}; ${branch} carries its work.`,
    trailers(project, stage),
  ]
}

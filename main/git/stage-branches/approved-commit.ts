// Tells which commit a stage was approved with, and whether that is still to be merged.

import { approvedTip } from '../checkout/approved-base'
import { tipsOf } from '../commands/branch-tips'
import { type CheckoutHandle, must } from '../commands/git'
import { sha } from '../commands/sha'
import { ownCommits } from '../commands/whose-commits'
import { approved } from './approved'
import { hasOnlyLateWork, landed } from './landed'
import { approvalTime } from './names'
import type { StageTarget } from './records'

type Target = Pick<StageTarget, 'project' | 'stage'>

/**
 * The commit that the approval has named. When that one wasn't pushed yet, the last of its commits that is here. Null: there is
 * nothing to merge.
 */
export async function approvedCommit(
  handle: CheckoutHandle,
  target: Target,
  branch: string,
  base: string,
): Promise<string | null> {
  if (!approved(target.stage)) return null
  const { commits } = target.stage.gate
  if (!commits) return firstSeen(handle, target, branch, base)
  for (const commit of commits) {
    if (await sha(handle, commit)) return commit
  }
  return null
}

/**
 * What was approved on a computer without the repository has no name. Then the branch counts as it is seen first: on the remote,
 * else here. `noteSeen` keeps that, so that nothing comes along which is pushed later.
 */
async function firstSeen(
  handle: CheckoutHandle,
  target: Target,
  branch: string,
  base: string,
): Promise<string | null> {
  const seen = await sha(handle, seenRef(target, branch))
  if (seen) return seen
  const tips = await tipsOf(handle, branch)
  const tip = tips.remote ?? tips.local
  const approvedBase = await approvedTip(handle, base)
  if (!tip || (approvedBase && (await hasOnlyLateWork(handle, target, tips, approvedBase)))) return null
  // Nobody elsewhere can have seen what people have committed themselves and never pushed.
  const range = [tip, ...(approvedBase ? ['--not', approvedBase] : [])]
  return tips.remote || !(await ownCommits(handle, range)).length ? tip : null
}

const seenRef = ({ stage }: Target, branch: string) => `refs/plovin/seen/${approvalTime(stage)}/${branch}`

/** Keeps the commit that `approvedCommit` has found for an approval without a name. */
export async function noteSeen(
  handle: CheckoutHandle,
  target: Target,
  branch: string,
  commit: string,
): Promise<void> {
  if (target.stage.gate.commits || !approved(target.stage)) return
  await must(handle, ['update-ref', seenRef(target, branch), commit])
}

/** Approved commits with the ends of base branches that have them. It never changes, and git may have to read long for it. */
const merged = new Set<string>()

/**
 * Whether the approved base branch, which ends with `tip`, still lacks this commit. Where no approval has named it
 * (`isNamed`), it counts as approved only as long as the stage has no later merge.
 */
export async function isToBeMerged(
  handle: CheckoutHandle,
  target: Target,
  commit: string,
  tip: string | null,
  { isNamed = Boolean(target.stage.gate.commits) } = {},
): Promise<boolean> {
  if (!tip) return true
  const pair = [target.stage.number, commit, tip].join()
  if (merged.has(pair)) return false
  const landing = await landed(handle, target, commit, tip)
  if (landing === 'merged') merged.add(pair)
  return landing !== 'merged' && (isNamed || landing !== 'replaced')
}

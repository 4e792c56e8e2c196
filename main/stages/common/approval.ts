// The end of a stage: the user's approval, and the way of its work onto the base branch.

import type { Result } from '../../core/result'
import { mergeStage } from '../../git'
import { approveStage } from '../../session'
import type { Approval } from '../../session/records'
import { newestRun, type StageRecord, targetOf } from './stage-record'
import type { StageStore } from './store'

export async function submit<R extends StageRecord, V>(
  store: StageStore<R, V>,
  r: R,
  approval: Approval,
): Promise<Result<unknown>> {
  const approved = await approveStage(r.project.id, r.stage.number, approval)
  if (!approved.ok) {
    // Somebody has made a newer version: the user must see that one before they approve.
    if (approved.error.code === 'conflict') await store.refresh(r)
    return approved
  }
  r.stage = approved.data
  await store.refresh(r)
  void merge(r)
  return approved
}

/** Never fails: the stage's branch tells how it went. */
export async function merge(r: StageRecord): Promise<void> {
  if (r.checkout) await mergeStage(targetOf(r), { run: newestRun(r) })
}

// The end of the stage: every phase is on the base branch.

import { about, type Result } from '../../../core/result'
import { isStageDone } from '../../../pipeline'
import { approveStage } from '../../../session'
import { newestRun } from '../../common/record'
import { completeRun, isOpen } from '../../common/runs'
import { startNextStage } from '../../starters'
import type { Stage06Memory } from './memory'
import type { Stage06View } from './records'
import { totalCost } from './service'
import { store } from './store'

/** Closes the run, approves the stage and has the next one begin. Steps that were taken earlier are left out. */
export async function finishStage(record: Stage06Memory, note: string | null): Promise<Result<Stage06View>> {
  const wasDone = isStageDone(record.stage)
  const run = newestRun(record)
  if (run && isOpen(run)) {
    // `outputs` names documents, and this stage makes code.
    await completeRun(store, record, run, { status: 'done', costUsd: totalCost(record), outputs: [] }).catch(
      () => {},
    )
    // The stage's gate is automatic, so it has opened with the end of the run, and the next stage has begun.
    if (isStageDone(record.stage) && !wasDone) return replyDone(record)
  }

  await store.refresh(record)
  if (!isStageDone(record.stage)) {
    const approved = await approveStage(record.project.id, record.stage.number, { comment: note })
    if (approved.ok) record.stage = approved.data
    else await store.refresh(record)
    // The approval may have been refused because another computer was faster.
    if (!approved.ok && !isStageDone(record.stage)) {
      const { error } = approved
      record.error = about(error, `Every phase is merged, but approving the stage failed: ${error.message}`)
      store.emit(record)
      return approved
    }
  }

  startNextStage(record.project, record.stage.number).catch(() => {})
  return replyDone(record)
}

function replyDone(record: Stage06Memory): Result<Stage06View> {
  record.error = null
  record.recovery = null
  store.emit(record)
  return store.reply(record)
}

// The end of the stage: every phase is on the base branch.

import { about, type Result } from '../../../core/result'
import { isStageDone } from '../../../pipeline'
import { approveStage } from '../../../session'
import { newestRun } from '../../common/record'
import { finish, isOpen } from '../../common/runs'
import { startNextStage } from '../../starters'
import type { Stage06Memory } from './memory'
import type { Stage06View } from './records'
import { totalCost } from './service'
import { store } from './store'

/** Closes the run, approves the stage and has the next one begin. What is done already isn't done again. */
export async function finishStage(r: Stage06Memory, note: string | null): Promise<Result<Stage06View>> {
  const wasDone = isStageDone(r.stage)
  const run = newestRun(r)
  if (run && isOpen(run)) {
    await finish(store, r, run, { status: 'done', costUsd: totalCost(r), outputs: [] }).catch(() => {})
    // An automatic gate has opened: what follows has begun.
    if (isStageDone(r.stage) && !wasDone) return settled(r)
  }
  await store.refresh(r)
  if (!isStageDone(r.stage)) {
    const approved = await approveStage(r.project.id, r.stage.number, { comment: note })
    if (approved.ok) r.stage = approved.data
    else await store.refresh(r)
    // Another computer may have been faster.
    if (!approved.ok && !isStageDone(r.stage)) {
      const { error } = approved
      r.error = about(error, `Every phase is merged, but approving the stage failed: ${error.message}`)
      store.emit(r)
      return approved
    }
  }
  startNextStage(r.project, r.stage.number).catch(() => {})
  return settled(r)
}

function settled(r: Stage06Memory): Result<Stage06View> {
  r.error = null
  r.recovery = null
  store.emit(r)
  return store.reply(r)
}

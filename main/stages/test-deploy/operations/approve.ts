// Approves the version that answers at the test address. There is nothing to merge, and the validation stage begins.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { kindOf } from '../../../../common/stage-kinds'
import { fail, ok, type Result } from '../../../core/result'
import { isStageDone } from '../../../pipeline'
import { startRun } from '../../../session'
import { approve as approveShown } from '../../common/approval'
import { isOpen } from '../../common/runs'
import { runsOf } from '../../common/store-loading'
import { no } from '../../common/work'
import { startStage } from '../../starters'
import { refuse } from '../drive/refuse'
import type { Stage08Memory } from '../memory'
import { PATIENT_MS, readLive } from '../record/live'
import { gateReasons } from '../record/phase'
import { store } from '../store'
import type { Answer } from './control'

export const approve = (projectId: string, typedComment: string | null, mark: unknown): Answer =>
  store.use(
    projectId,
    async record => {
      const refused = refuse(record, 'approve')
      if (refused) return refused
      if (isStageDone(record.stage)) return no('The stage is already approved.')
      // `gateReasons` gets nothing but the record, so the live version has to be read into it
      // first. Otherwise the decision would rest on what answered at some earlier time.
      record.live = await readLive(record, PATIENT_MS)
      const reasons = gateReasons(record)
      if (reasons.length) {
        // The approval fails, but the record has a newly read live version, which the view should
        // show along with the reasons.
        store.emit(record)
        return fail('gate_not_satisfied', reasons.join(' '))
      }
      const comment = givenText(typedComment, LONGEST.approvalNote) || null
      const approved = await approveShown(store, record, mark, {
        body: async () => ok({ comment }),
        merge: null,
        // Starting the next stage is neither awaited nor allowed to fail the approval: its errors
        // are dropped here.
        afterMerge: () => void startValidation(record).catch(() => {}),
      })
      // The local check above fails with the same code. The prefix below tells the user that this
      // refusal came from the service instead. Other errors pass unchanged.
      if (approved.ok || approved.error.code !== 'gate_not_satisfied') return approved
      return fail(
        'gate_not_satisfied',
        `The Pipeline API refused: ${approved.error.message}`,
      ) as Result<never>
    },
    { reload: true },
  )

/** Starts the next stage if it is the validation, unless somebody has begun with it already. */
async function startValidation({ project, stage }: Stage08Memory): Promise<void> {
  const next = project.stages.find(({ number }) => number === stage.number + 1)
  if (!isStageDone(stage) || !next || kindOf(next) !== 'validation') return
  const runs = await runsOf(project, next)
  // If the runs can't be read, none is started, since there might be an open one already. Finished
  // runs don't stand in the way.
  if (!runs.ok || runs.data.some(isOpen)) return
  await startRun(project.id, next.number, { trigger: 'auto' })
  await startStage(project, next)
}

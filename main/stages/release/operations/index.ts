// Stage 10, as the screens and the rest of the application ask it.

import { CONFIRM_WORD } from '../../../../common/deployments'
import { fail, type Result } from '../../../core/result'
import type { StageDriver } from '../../../pipeline'
import { draftNotes, maybeDraft } from '../notes/draft'
import { saveNotes } from '../notes/save'
import type { ProductionSetupInput, Stage10View } from '../records'
import { cancelSchedule, runScheduled, schedule } from '../schedule/operations'
import { saveSetup } from '../setup/save'
import { store } from '../store'
import { confirm } from './confirm'
import { cancel, deploy, redeploy, releaseShown, retry, rollback } from './control'
import { openProduction, openTest, stepLog } from './look'

type Answer = Promise<Result<Stage10View>>

const state = (projectId: string, refresh = false): Answer =>
  store.use(
    projectId,
    record => {
      void maybeDraft(record).catch(error => console.error('[plovin] The first release notes:', error))
      return store.reply(record)
    },
    { reload: refresh },
  )

const setUp = (projectId: string, input: ProductionSetupInput): Answer =>
  store.change(projectId, async record => {
    const saved = await saveSetup(record, input)
    if (!saved.ok) return saved
    const again = await store.recordOf(projectId, { reload: true })
    if (!again.ok) return again
    store.emit(again.data)
    return store.reply(again.data)
  })

export const stage10 = {
  ...store.driver,
  state,
  saveSetup: setUp,
  saveNotes,
  draftNotes,
  deploy,
  redeploy,
  retry,
  rollback,
  confirm,
  cancel,
  schedule,
  cancelSchedule,
  runScheduled,
  stepLog,
  openTest,
  openProduction,
  // A caller without the stage's screen has had the user answer a question of the application's.
  approveShown: async (projectId, mark, { confirmation = CONFIRM_WORD } = {}) =>
    confirmation === CONFIRM_WORD
      ? releaseShown(projectId, mark)
      : fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`),
} satisfies StageDriver<'deploy_production'>

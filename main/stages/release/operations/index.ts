// What the screens and the rest of the application can ask of the release stage.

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

/** What the screen shows. Whoever looks at the stage also starts the first draft of the release notes, if one is missing. */
const state = (projectId: string, refresh = false): Answer =>
  store.use(
    projectId,
    record => {
      void maybeDraft(record).catch(error => console.error('[plovin] The first release notes:', error))
      return store.reply(record)
    },
    { reload: refresh },
  )

/** Saves the setup, and loads the stage anew with it. */
const setUp = (projectId: string, input: ProductionSetupInput): Answer =>
  store.change(projectId, async record => {
    const saved = await saveSetup(record, input)
    if (!saved.ok) return saved
    const reloaded = await store.recordOf(projectId, { reload: true })
    if (!reloaded.ok) return reloaded
    store.emit(reloaded.data)
    return store.reply(reloaded.data)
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
  // For callers without the stage's screen: there the user has answered a question of the application instead of typing the word.
  approveShown: async (projectId, mark, { confirmation = CONFIRM_WORD } = {}) =>
    confirmation === CONFIRM_WORD
      ? releaseShown(projectId, mark)
      : fail('validation_failed', `Type ${CONFIRM_WORD} to confirm a production release.`),
} satisfies StageDriver<'deploy_production'>

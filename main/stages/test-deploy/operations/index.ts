// Stage 08, as the screens and the rest of the application ask it.

import { fail } from '../../../core/result'
import type { StageDriver } from '../../../pipeline'
import { diagnose, stopDiagnosis } from '../diagnosis/diagnose'
import { store } from '../store'
import { approve } from './approve'
import { cancel, deployPhase, resume, retry, rollback, saveSetup, start, state } from './control'
import { downloadLogs, stepLog } from './logs'

const notYet = async () => fail('not_available', 'This part of Plovin isn’t available yet.')

export const stage08 = {
  ...store.driver,
  state,
  saveSetup,
  start,
  resume,
  retry,
  rollback,
  cancel,
  deployPhase,
  approve,
  approveShown: (projectId, mark, { note } = {}) => approve(projectId, note ?? null, mark),
  stepLog,
  downloadLogs,
  diagnose,
  stopDiagnosis,
  // The conversation and the autopilot take their places here.
  agentSend: notYet,
  agentStop: notYet,
  agentSetVariables: notYet,
  agentDeploy: notYet,
  setAutoFix: notYet,
  stopAutoFix: notYet,
} satisfies StageDriver<'deploy_test'>

// Stage 08, as the screens and the rest of the application ask it.

import { fail } from '../../../core/result'
import type { StageDriver } from '../../../pipeline'
import { deploying, viewConversation } from '../chat/conversation'
import { agentDeploy, agentSend, agentSetVariables, agentStop } from '../chat/operations'
import { diagnose, stopDiagnosis } from '../diagnosis/diagnose'
import { handInToDrive } from '../drive/later'
import { store } from '../store'
import { showToo } from '../view/later'
import { approve } from './approve'
import { cancel, deployPhase, resume, retry, rollback, saveSetup, start, state } from './control'
import { downloadLogs, stepLog } from './logs'

const notYet = async () => fail('not_available', 'This part of Plovin isn’t available yet.')

showToo({ agent: viewConversation })
handInToDrive({ begins: (r, _, mode) => deploying(r.project.id, mode) })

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
  agentSend,
  agentStop,
  agentSetVariables,
  agentDeploy,
  // The autopilot takes its place here.
  setAutoFix: notYet,
  stopAutoFix: notYet,
} satisfies StageDriver<'deploy_test'>

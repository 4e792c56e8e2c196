// Stage 08, as the screens and the rest of the application ask it.

import type { StageDriver } from '../../../pipeline'
import {
  deploymentBegins,
  deploymentFailed,
  deploymentPassed,
  setAutoFix,
  stopAutoFix,
} from '../autopilot/autopilot'
import { deploying } from '../chat/conversation'
import { agentDeploy, agentSend, agentSetVariables, agentStop } from '../chat/operations'
import { diagnose, stopDiagnosis } from '../diagnosis/diagnose'
import { handInToDrive } from '../drive/hooks'
import { preflight } from '../preflight/preflight'
import { store } from '../store'
import { approve } from './approve'
import { cancel, deployPhase, resume, retry, rollback, saveSetup, start, state } from './control'
import { downloadLogs, stepLog } from './logs'

// What belongs to a deployment, but builds on the code that carries it out: that can't import these functions.
handInToDrive({
  preflight,
  onBegin(record, trigger, mode) {
    deploying(record.project.id, mode)
    deploymentBegins(record, trigger)
  },
  onPassed: deploymentPassed,
  onFailed: deploymentFailed,
})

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
  setAutoFix,
  stopAutoFix,
} satisfies StageDriver<'deploy_test'>

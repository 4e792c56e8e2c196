// What the rest of the main process may use of projects, their runs and what is counted of the work.

export { mustKnowComments, openComments, registerCommentsHandlers } from './comments/comments'
export { safeName } from './files/names'
export { saveAs } from './files/save'
export { registerPipelineHandlers } from './handlers'
export { registerMetricsHandlers } from './metrics/handlers'
export { registerOnboardingHandlers } from './onboarding/handlers'
export { get as onboardingOf } from './onboarding/state'
export { cancelRun, createProject, deleteProject } from './operations'
export { registerPipelineFileHandlers } from './pipeline-file/handlers'
export {
  closedRun,
  driveRun,
  failureKindOf,
  failureOfRun,
  firstPendingBefore,
  isStageDone,
  ownVersions,
  queuedToClaim,
} from './runs'
export {
  type CommonDriver,
  driverOf,
  mergeApprovedStage,
  mergeEarlierStages,
  peekAll,
  registerStage,
  reloadStage,
  type ShownApproval,
  type StageDriver,
  viewStage,
} from './stage-drivers'
export { registerTemplatesHandlers } from './templates/templates'
export { putEstimates, recordIntervention, recordTurn, type TurnContext } from './usage/records'
export { type TurnLog, turnLog } from './usage/turn-log'
export { waitsFor } from './waits-for'

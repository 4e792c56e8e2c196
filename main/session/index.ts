// What the rest of the main process may use of signing in, the workspace in effect and the pipeline service.

export { decodeJwt } from './account/claims'
export { accountSummary } from './account/summary'
export { registerAuthHandlers } from './auth-handlers'
export {
  check as checkConnectivity,
  getState as connectivity,
  registerConnectivityHandlers,
  startMonitor,
} from './connectivity'
export {
  codingModels,
  fetchCatalog,
  type GatewayModel,
  IMAGE_MODELS,
  type ModelPricing,
  modelPricing,
} from './gateway/catalog'
export { effectiveModel, type ModelChoice, models, setDefaultModel } from './gateway/default-model'
export {
  anthropicOrigin,
  cachedGatewayKey,
  forgetGatewayKey,
  gatewayKey,
  gatewayUrl,
} from './gateway/key'
export { getAccountId, getIdToken, lastAccountId, onAnotherUser, onSessionChange } from './id-token'
export { registerDeepLinkHandlers } from './links/inbox'
export { listeners } from './listeners'
export { type Fact, type Outbox, outboxOf, sendLeft, tellEnd } from './outbox/outbox'
export { ownSignIn } from './own-sign-in'
export { reportNetworkError, reportReachable } from './reachability'
export {
  createArtifact,
  createArtifactVersion,
  getArtifactBytes,
  getArtifactContent,
  getArtifactDiff,
  getArtifacts,
  getArtifactVersions,
} from './service/artifacts'
export {
  approvePhase,
  createPhases,
  createTask,
  listEarlierPhases,
  listPhases,
  type PlannedPhase,
  replacePhases,
  updatePhase,
  updateTask,
} from './service/build-plan'
export {
  type Answer,
  call,
  callOnce,
  gateReads,
  idempotent,
  mayHaveArrived,
  path,
  send,
} from './service/client'
export { activeDrive, driveAs, inDrive } from './service/drive'
export {
  createBacklogItem,
  deleteBacklogItem,
  getFeatureInputs,
  listBacklog,
  listIterations,
  startIteration,
  updateBacklogItem,
  updateIteration,
} from './service/iterations'
export { observeStages, type StageObservation } from './service/observations'
export { isMissingRoute, orGone, orNoTeam } from './service/older-service'
export { readPages } from './service/pages'
export { onIterationChange, rememberTemplate, withModes } from './service/project-results'
export {
  applyPipelineFile,
  applyTemplateSwitch,
  applyTemplateSync,
  approveStage,
  checkPipelineFile,
  createProject,
  deleteProject,
  getProject,
  getStages,
  getTemplateSwitch,
  getTemplateSync,
  integrationsSummary,
  listProjects,
  listRepositories,
  pauseProject,
  pipelineFileWritten,
  resumeProject,
  updateProject,
} from './service/projects'
export {
  appendRunLogs,
  cancelRun,
  claimDrive,
  driveEnd,
  driveMark,
  endDrive,
  getAllRunLogs,
  getChecks,
  getRun,
  getRunLogs,
  getRunLogsAfter,
  getRunLogsWhere,
  keepDrive,
  listRuns,
  listStageRuns,
  MAY_ONLY_LOOK,
  patchRun,
  pauseRun,
  type RunPage,
  type RunQuery,
  resumeRun,
  startRun,
} from './service/runs'
export {
  getArtifactContentTagged,
  getBytes,
  streamBytes,
  type TaggedContent,
  uploadBlob,
} from './service/transfers'
export { removeFilesOfDeleted, removeStageFiles, stageFile } from './stage-files'
export { hideVault, secretsGiven, stageEnv, vaultValues } from './vault/stage-env'
export { registerVaultHandlers } from './vault/vault'
export {
  list as listWorkspaces,
  onWorkspaceSwitch,
  resolve as resolveWorkspace,
  select as selectWorkspace,
  type WorkspaceAccess,
} from './workspace/access'
export { onRemoved } from './workspace/access-lost'
export {
  activeUser,
  activeWorkspaceId,
  forgetActiveWorkspace,
  inWorkspace,
  isWorkspaceId,
  selectedWorkspaceId,
  signedInUser,
} from './workspace/active'
export { registerWorkspaceHandlers } from './workspace/handlers'
export { members } from './workspace/members'
export { may, ownMemberId, readMe } from './workspace/membership'

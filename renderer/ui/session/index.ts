/** Who works here, where, on which project, and what they may do. */
export { AuthProvider, useAuth } from './auth'
export { OnlineButton } from './online-button'
export {
  forgetSelectedProject,
  rememberSelectedProject,
  type SelectedProject,
  SelectedProjectProvider,
  useSelectedProject,
} from './selected-project'
export { StageActionsGuard, type StageActionsGuardProps, useStageAccess } from './stage-access'
export { useWorkspace, WorkspaceProvider } from './workspace'

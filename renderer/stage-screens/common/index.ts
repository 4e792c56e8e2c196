/** What every stage’s screen is made of. */
export { Pane, PaneBody, PaneHead, Panes } from '../../ui/kit'
export { OnlineButton } from '../../ui/session'
export {
  defaultModelLabel,
  modelName,
  STAGE_AGENTS,
  type StageAgent,
  stageModel,
} from './agent/agents'
export {
  SessionAgentProvider,
  StageAgentProvider,
  useLacks,
  usePlatformDraws,
  useStageAgent,
  useToolsHere,
} from './agent/stage-agent'
export { AutoFixBar } from './deploy/auto-fix-bar'
export { Code, CopyButton } from './deploy/code'
export { fixingGate, isBeingFixed } from './deploy/fixing'
export { ActionDialog } from './dialogs/action-dialog'
export { ApprovalDialog } from './dialogs/approval-dialog'
export { FeedbackField } from './dialogs/feedback-field'
export { CommentableMarkdown } from './document/commentable-markdown'
export { useActiveTime } from './frame/active-time'
export { useApprove } from './frame/approve'
export {
  ApproveButton,
  type ApproveButtonProps,
  ApprovedActions,
  ApproveUnavailable,
  DocumentActions,
} from './frame/approved-actions'
export { useAutoStart } from './frame/auto-start'
export { NOT_TAKEN, useFeedbackDraft } from './frame/feedback-draft'
export { Middle, PanesWithRail } from './frame/layout'
export { type Neighbours, neighboursOf, OpenStageContext, useNeighbours } from './frame/neighbours'
export { openTab } from './frame/open-tab'
export { type GateContext, StageHead } from './frame/stage-head'
export { StagePage } from './frame/stage-page'
export {
  isShown,
  type MarkShown,
  type Shown,
  type StageHandle,
  useStageView,
} from './frame/stage-view'
export { Missing, StageLoading, TopBar } from './frame/top-bar'
export { TurnBadge } from './frame/turn-badge'
export { useStageGit } from './git/stage-branch'
export { UsersFiles } from './git/users-files'
export { CarriedBanner } from './notices/carried-banner'
export { ChangePipeline } from './notices/change-pipeline'
export { FailedElsewhere } from './notices/failed-elsewhere'
export { Lacks } from './notices/lacks'
export { MissingRepository } from './notices/missing-repository'
export { LockedStage, notApproved, OpenStage } from './notices/open-stage'
export { ReturnedBanner, SentBack } from './notices/returned-banner'
export { SetupProblem } from './notices/setup-problem'
export { StepFailure } from './notices/step-failure'
export { WayOn } from './notices/way-on'
export { WorkingLine } from './notices/working-line'
export { TestSettingsButton } from './test-settings/test-settings-button'
export { TestSettingsDialog } from './test-settings/test-settings-dialog'
export * from './words'
export { AgentProgress } from './work/agent-progress'
export { useFirstNumber } from './work/first-number'
export { FirstRun } from './work/first-run'
export { Freezable } from './work/freezable'
export { PlannedWork } from './work/planned-work'
export { RunLog } from './work/run-log'
export { useStoredLines } from './work/stored-lines'
export { Ago, Elapsed } from './work/time'

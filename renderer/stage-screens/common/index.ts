/** What every stage’s screen is made of. */
export { Pane, PaneBody, PaneHead, Panes } from '../../ui/kit'
export {
  defaultModelLabel,
  modelName,
  STAGE_AGENTS,
  type StageAgent,
  stageModel,
} from './agent/agents'
export { SessionAgentProvider, StageAgentProvider, usePlovinModel, useStageAgent } from './agent/stage-agent'
export { CommentableMarkdown } from './document/commentable-markdown'
export { useActiveTime } from './frame/active-time'
export { useApprove } from './frame/approve'
export { ApprovedActions, ApproveUnavailable } from './frame/approved-actions'
export { useAutoStart } from './frame/auto-start'
export { useFeedbackDraft } from './frame/feedback-draft'
export { openTab } from './frame/open-tab'
export { type GateContext, RunBadge, StageHead } from './frame/stage-head'
export { StagePage } from './frame/stage-page'
export { isShown, type Shown, type StageActions, type StageHandle, useStageView } from './frame/stage-view'
export { Missing, StageLoading, TopBar } from './frame/top-bar'
export { StageBranch } from './git/stage-branch'
export { useStageGit } from './git/stage-git'
export { backlogFeedback, CarriedBanner } from './notices/carried-banner'
export { MissingRepository } from './notices/missing-repository'
export { Refusal } from './notices/refusal'
export { ReturnedBanner, returnedTitle } from './notices/returned-banner'
export { StepFailure } from './notices/step-failure'
export { WayOn } from './notices/way-on'
export { WorkingLine } from './notices/working-line'
export { TestSettingsDialog, type TestSettingsDialogProps } from './test-settings/test-settings-dialog'
export * from './words'
export { AgentProgress } from './work/agent-progress'
export { useFirstNumber } from './work/first-number'
export { FirstRun } from './work/first-run'
export { Freezable } from './work/freezable'
export { useStoredLines } from './work/stored-lines'
export { Ago, Elapsed } from './work/time'

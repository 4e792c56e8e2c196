// What the pipeline service keeps of a product on its way from premise to production, as everyone here reads it.
// Times are ISO 8601 in UTC. A field without a value is null; only those with a "?" may be left out.

import type { SeenLines } from '../../common/edits'
import type { CarryOver, LoopTrigger } from '../../common/pipelines'
import type { BACKLOG_STATUSES, BacklogKind, ProjectSource } from '../../common/projects'
import type { RunStatus } from '../../common/runs'
import type { GateMode, StageKind, StageMode } from '../../common/stage-kinds'
import type { IntegrationStatus } from '../../common/tools'
import type { Halt } from '../../common/whose-turn'

import type { WayOn } from '../core/result'

export type { BacklogKind, CarryOver, GateMode, LoopTrigger, ProjectSource, RunStatus, StageKind, StageMode }

// ── Projects ─────────────────────────────────────────────────────────────────────────────────────────────────────

export type PipelineKind = 'linear' | 'loop'
export type ProjectState = 'running' | 'waiting_approval' | 'failed' | 'in_production'

export interface ProjectCard {
  id: string
  name: string
  /** "owner/name" */
  repository: string
  description: string | null
  state: ProjectState
  /** One for each stage, beginning with stage 1. */
  stageStatuses: StageStatus[]
  stageCount: number
  currentStage: number
  currentStageName: string
  iteration: number
  pipelineKind: PipelineKind
  lastActivity: string
  /** The stage that waits for a person. */
  action: { stageNumber: number } | null
  activity: ProjectActivity | null
}

/** The latest notable event. Which fields are filled depends on the project's state. */
export interface ProjectActivity {
  stageNumber: number | null
  stageName: string | null
  stageKind: StageKind | null
  artifactName: string | null
  at: string | null
  runNumber: number | null
  runStatus: RunStatus | null
  reason: string | null
  openComments: number | null
  version: string | null
  url: string | null
  /** What the run waits for from a person, as `Run.waitsFor`. */
  waitsFor?: string
  /** The computer that works on the run, also after its end: an agent may be mending there what the run has found. */
  device?: string
  /** Why the run has come to nothing. */
  halt?: Halt
}

export interface Project {
  id: string
  name: string
  premise: string
  description: string | null
  facts: {
    repository: string | null
    repositoryUrl: string | null
    /** The branch that the stages' work is merged into. */
    branch: string
    commit: string | null
    startDate: string
    /** "Phase 2 of 5" */
    buildPlanPhase: string | null
    owner: string | null
  }
  stages: Stage[]
  currentStage: number
  paused: boolean
  state: ProjectState
  lastActivity: string
  iteration: number
  pipelineKind: PipelineKind
  loop: ProjectLoop | null
  templateId: string | null
  templateName: string | null
  templateVersion: number | null
  pipelineFile: PipelineFileSync | null
  source: ProjectSource
  nextUp: { stageNumber: number; title: string; description: string | null; blockedBy: string[] } | null
}

export interface ProjectLoop {
  /** The stage with which every iteration after the first begins. */
  reentryStage: number
  firstIterationStages: number[]
  carryOver: CarryOver
  trigger: LoopTrigger
  phases: LoopPhase[]
}

export interface LoopPhase {
  id: string
  name: string
  stages: number[]
  onFailure: FailureRule
}

interface FailureRule {
  action: 'return' | 'pause' | 'continue'
  /** Where the work goes back to. Null unless the action is "return". */
  returnToStage: number | null
  maxAttempts: number | null
}

/** When project and pipeline file last said the same, and which of the two was followed. */
export interface PipelineFileSync {
  source: 'repository' | 'template'
  digest: string
  commit: string | null
  at: string
}

export interface NewProjectInput {
  name: string
  premise: string
  description?: string | null
  templateId?: string | null
  template?: 'standard'
  /** The pipeline that the repository itself has. It counts more than the template. */
  pipelineFile?: { content: string } | null
  source: {
    mode: ProjectSource
    repositoryId?: string | null
    repositoryName: string
    repositoryUrl: string
  }
}

// ── Stages ───────────────────────────────────────────────────────────────────────────────────────────────────────

export type StageStatus = 'not_started' | 'queued' | 'running' | 'needs_review' | 'done' | 'failed'

export interface Stage {
  projectId: string
  number: number
  name: string
  kind: StageKind
  mode: StageMode | null
  status: StageStatus
  tools: string[]
  gateMode: GateMode
  gate: StageGate
  maxAttempts: number
  artifactName: string
  /** The newest run, unless the stage is done or not started. */
  currentRunId: string | null
  /** The newest run, whatever the stage's status is. Null before the first one, and after the stage was put back. */
  lastRunId: string | null
  lastRunAt: string | null
  /** Empty: who works on a stage is told by the team's overview alone. */
  memberIds: string[]
  /** Set when the stage's result comes from an earlier iteration. */
  carried: { fromIteration: number } | null
  /** Something that it was made from has changed since. */
  stale: boolean
  iteration: number | null
  loopReturn: LoopReturn | null
  /** What its run waits for from a person, as `Run.waitsFor`. Only there when the whole project was asked for. */
  waitsFor?: string
  /** The computer that works on its run, as `ProjectActivity.device`. */
  device?: string
  /** Why its newest run has come to nothing. Only there when the whole project was asked for. */
  halt?: Halt
}

interface StageGate {
  approvedAt: string | null
  /** The id of a member. Null although there is a time of approval: the gate has opened by itself. */
  approvedBy: string | null
  /** The last commits of the stage's branch at that time, here and on the remote. Null: nobody has looked. */
  commits?: string[] | null
  /** Edits behind these lines aren't part of the approval. Null: whoever approved hasn't said what they had seen. */
  seenLines?: SeenLines | null
  satisfied: boolean
  /** Why the stage waits for a person. */
  reasons: string[]
}

/** A later stage failed and sent the work back here. */
export interface LoopReturn {
  iteration: number
  from: ReturnOrigin
  attempts: number
  maxAttempts: number
}

export interface ReturnOrigin {
  stageNumber: number
  runId: string
  reasons: string[]
  findingIds: string[]
}

export interface ArtifactVersionRef {
  artifactId: string
  version: number
}

export interface Approval {
  artifactVersions?: ArtifactVersionRef[]
  comment?: string | null
  featureSelection?: FeatureChoice[] | null
  selectedLogoDirection?: string | null
  confirmedAssumptions?: string[] | null
  waivedRequirements?: { requirementId: string; note: string }[] | null
  /** The last commits of the stage's branch, here and on the remote. */
  commits?: string[]
  /** How far the logs of the stage's runs were read. The service refuses the approval when there is an edit behind that. */
  seenLines?: SeenLines
}

export interface FeatureChoice {
  featureId: string
  included: boolean
  movedToBacklog: boolean
  name: string
  description: string
  /** Ids of the backlog items that are done once this feature is released. */
  answers?: string[]
}

// ── Runs ─────────────────────────────────────────────────────────────────────────────────────────────────────────

export type PauseMode = 'immediate' | 'after_current_task'

export interface Run {
  id: string
  /** Counts the stage's runs from 1, across iterations. */
  number: number
  projectId: string
  stageNumber: number
  iteration: number
  status: RunStatus
  trigger: 'user' | 'auto'
  triggeredBy: string | null
  teammateId: string | null
  attempt: number
  inputs: RunInputs
  startedAt: string | null
  finishedAt: string | null
  durationMs: number | null
  /** Set when somebody has asked for a pause. The run's status stays "running". */
  pauseMode: PauseMode | null
  error: RunError | null
  cost: RunCost | null
  outputs: ArtifactVersionRef[]
  /** Why an automatic gate holds the run for a person. */
  holdReasons: string[]
  toolInvocations: ToolInvocation[]
  /** The computer that works on the run. Null: none does. */
  drive: RunDrive | null
  /** What the run waits for from a person while it is queued or running, as "Your answers". */
  waitsFor?: string
}

export interface RunError {
  code: string | null
  message: string
  /** Where the user can mend it. Null or missing: nowhere in particular. */
  way?: WayOn | null
}

interface RunDrive {
  /** Counts up whenever a computer begins to work on the run, or loses it: an earlier claim is known by its lower number. */
  number: number
  /** The computer, by the id that it has given itself. */
  device: string
  memberId: string
  /** How long ago that computer was last heard of. */
  quietMs: number
}

export interface RunInputs {
  params: Record<string, unknown>
  /** In loop projects: what earlier iterations have brought to production. */
  shipped?: (ShippedFeature & { iteration: number })[]
  /** In loop projects: what earlier iterations have built and never released. It goes live with the next release. */
  built?: (ShippedFeature & { iteration: number })[]
  /** In loop projects: what waits for this iteration. */
  backlog?: BacklogItem[]
  /** For the build plan: the features that it is made for. */
  features?: ListedFeature[]
}

export interface ShippedFeature {
  id: string
  name: string
  description: string
}

/** A feature as it was approved. */
export interface ListedFeature extends ShippedFeature {
  /** Ids of the backlog items that ask for it. */
  answers?: string[]
}

interface RunCost {
  amount: number
  currency: 'USD'
  /** Both numbers of tokens are null when nobody has counted them. */
  inputTokens: number | null
  outputTokens: number | null
}

interface ToolInvocation {
  id: string
  toolId: string
  status: string
  summary: string | null
  startedAt: string | null
  finishedAt: string | null
}

export interface RunChange {
  status?: RunStatus
  finishedAt?: string | null
  durationMs?: number | null
  error?: RunError | null
  cost?: RunCost | null
  outputs?: ArtifactVersionRef[]
  holdReasons?: string[]
  /** What a person has to do before the run can begin. It counts only until a computer begins to work on the run. */
  waitsFor?: string
  /** For a gate that opens by itself: what an `Approval` would have in these two fields. */
  featureSelection?: FeatureChoice[]
  commits?: string[]
}

export interface RunLogChunk {
  stream: 'stdout' | 'stderr' | 'system'
  text: string
  ts: string
  /** Groups the lines of one tool call or deployment step. */
  toolInvocationId?: string | null
}

export interface RunLogLine extends RunLogChunk {
  /** Counts the lines of the run from 1, without gaps. */
  seq: number
}

export interface RunCheck {
  id: string
  name: string
  toolId: string
  status: 'queued' | 'running' | 'passed' | 'needs_review' | 'failed'
  summary: string | null
  /** All findings, resolved ones too. */
  findingCount: number
  durationMs: number | null
  /** The user has stopped it. */
  canceled: boolean
}

// ── Artifacts ────────────────────────────────────────────────────────────────────────────────────────────────────

export type ArtifactApproval = 'pending' | 'approved' | 'superseded'

export interface Artifact {
  id: string
  projectId: string
  stageNumber: number
  fileName: string
  contentType: string
  currentVersion: number
  /** SHA-256 of the current content, in hex. */
  checksum: string
  sizeBytes: number
  approval: ArtifactApproval
  approvedAt: string | null
  /** The run that has made the current version. Null: a person has made it. */
  producedByRunId: string | null
  updatedAt: string
}

export interface ArtifactVersion {
  version: number
  note: string | null
  producedByRunId: string | null
  approval: ArtifactApproval
  sizeBytes: number
  createdAt: string
}

/** Where to send a file's bytes. The address itself is the permission, for one upload. */
export interface UploadTicket {
  uploadUrl: string
  method: string
  headers: Record<string, string>
  blobId: string
}

// ── Build phases ─────────────────────────────────────────────────────────────────────────────────────────────────

export interface Phase {
  id: string
  number: number
  name: string
  iteration: number
  /** "fixes" for the phase that mends what later stages have found. Null for the phases of the build plan. */
  kind: 'fixes' | null
  status: 'pending' | 'in_progress' | 'merged'
  /** The names of its features, as they are called now. */
  features: string[]
  /** What the newest plan calls those features that have got another name since, by that name. */
  formerNames?: Record<string, string>
  weeks: number | null
  exitCriteria: string[]
  risks: string[]
  tasks: PhaseTask[]
}

export type TaskStatus = 'pending' | 'in_progress' | 'blocked' | 'failed' | 'done' | 'canceled'

export interface PhaseTask {
  id: string
  /** The task's id in the command pack's own files. */
  externalId: string | null
  name: string
  status: TaskStatus
  steps: { key: string; label: string; status: string }[]
  filesChanged: string[]
  pullRequest: { number: number; url: string; state: string } | null
  origin: 'plan' | 'fix_finding'
  findingId: string | null
  commitSha: string | null
  reason: string | null
}

// ── Iterations and backlog ───────────────────────────────────────────────────────────────────────────────────────

export interface Iteration {
  id: string
  number: number
  /** "closed": the iteration has ended without a release. */
  status: 'running' | 'shipped' | 'closed'
  currentStage: number
  stagesDone: number
  stagesTotal: number
  featureCount: number
  features: ShippedFeature[]
  shippedAt: string | null
  targetDate: string | null
  /** The member who has let it begin. Null: nobody knows any more. */
  startedBy: string | null
  startedAt: string | null
}

export interface BacklogItem {
  id: string
  kind: BacklogKind
  title: string
  description: string | null
  status: (typeof BACKLOG_STATUSES)[number]
  source: { type: 'feature_selection' | 'finding' | 'comment' | 'manual'; id: string | null }
  createdIteration: number
  targetIteration: number | null
}

// ── Templates ────────────────────────────────────────────────────────────────────────────────────────────────────

export interface TemplateStage {
  id: string
  kind: StageKind
  name: string
  artifactName: string
  tools: string[]
  gate: GateMode
  maxAttempts: number
  mode: StageMode | null
}

export interface TemplateLoop {
  reentryStageId: string
  trigger: LoopTrigger
  carryOver: CarryOver
  firstIterationStageIds?: string[]
  phases: TemplateLoopPhase[]
}

export interface TemplateLoopPhase {
  id: string
  name: string
  stageIds: string[]
  onFailure: {
    action: 'return' | 'pause' | 'continue'
    returnToStageId?: string | null
    maxAttempts?: number | null
  }
}

export interface TemplateInput {
  name: string
  description: string
  isDefault: boolean
  kind: PipelineKind
  loop: TemplateLoop | null
  stages: TemplateStage[]
}

export interface TemplateChange extends TemplateInput {
  /**
   * False when the author left `isDefault` as it was. Another template may have become the default since, which makes no
   * new version of this one.
   */
  changesDefault?: boolean
}

export interface PipelineTemplate extends TemplateInput {
  id: string
  version: number
  status: 'draft' | 'published'
  builtIn: boolean
  builtInKey: string | null
  usage: { projectCount: number; projects: { name: string }[] }
  createdAt: string
  updatedAt: string
  updatedBy: string | null
}

/** What becomes of a project when its pipeline changes. */
export interface ChangePlan {
  previousTemplate: { name: string; version: number | null } | null
  fromVersion: number | null
  pipelineKind: { from: PipelineKind; to: PipelineKind }
  stageCount: { from: number; to: number }
  changes: PlannedChange[]
  /** Stages that start over. */
  restarts: number[]
  /** Stages that keep the change from being made now. */
  blocked: { stageNumber: number; reason: string }[]
}

/** The preview of following a template, or its newer version. */
export interface TemplatePlan extends ChangePlan {
  templateName: string
  toVersion: number
  updatedAt: string
  upToDate: boolean
}

export interface PlannedChange {
  change: 'added' | 'removed' | 'moved' | 'updated' | 'loop'
  name: string
  stageNumber: number | null
  previousNumber: number | null
  effect: 'kept' | 'restart' | 'next_run' | 'applies' | 'removed' | 'blocked'
  details: ChangeDetail[]
}

export interface ChangeDetail {
  field: 'tools' | 'gate' | 'maxAttempts' | 'mode' | 'artifactName' | 'name' | 'loop'
  from?: string | number | null
  to?: string | number | null
  /** These three are for a change of the tools. */
  added?: string[]
  removed?: string[]
  reordered?: boolean
  /** For a change of the loop. */
  summary?: string
}

export interface FileIssue {
  field: string
  issue: string
  line: number | null
}

/** The pipeline file of the repository, compared with the project's own pipeline. */
export interface FileCheck {
  status: 'missing' | 'invalid' | 'in_sync' | 'project_changed' | 'file_changed' | 'conflict'
  path: string
  file: { digest: string | null; issues: FileIssue[]; warnings: FileIssue[] } | null
  plan: ChangePlan | null
  synced: PipelineFileSync | null
  export: { content: string; digest: string }
}

// ── Integrations ────────────────────────────────────────────────────────────────────────────────────────────────────────

export interface UrgentTool {
  toolId: string
  status: IntegrationStatus
  /** "GitHub is unreachable" */
  message: string
  /** The message without the tool's name, as "is unreachable" */
  trouble: string
}

export interface IntegrationsSummary {
  connected: number
  mostUrgent: UrgentTool | null
}

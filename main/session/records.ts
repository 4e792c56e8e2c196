// What the pipeline service keeps of a product on its way from premise to production, as everyone here reads it.
// Times are ISO 8601 in UTC. A field that may be missing is null, so that a record always has the same fields.

import type { CarryOver, LoopTrigger } from '../../common/pipelines'
import type { BACKLOG_STATUSES, BacklogKind, ProjectSource } from '../../common/projects'
import type { RunStatus } from '../../common/runs'
import type { GateMode, StageKind, StageMode } from '../../common/stage-kinds'
import type { IntegrationStatus } from '../../common/tools'

export type { BacklogKind, CarryOver, GateMode, LoopTrigger, ProjectSource, RunStatus, StageKind, StageMode }

import type { WayOn } from '../core/result'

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
  /** One per stage: the first is stage 1. */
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
  /** As the run's. */
  waitsFor?: string
  /** The computer that works on the run, also when that has ended: an agent mends there what was found. */
  device?: string
}

export interface Project {
  id: string
  name: string
  premise: string
  description: string | null
  facts: {
    repository: string | null
    repositoryUrl: string | null
    /** What the stages' work is merged into. */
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
  /** Not told by an older service. */
  source?: ProjectSource
  nextUp: { stageNumber: number; title: string; description: string | null; blockedBy: string[] } | null
}

export interface ProjectLoop {
  /** Where an iteration after the first begins. */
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
  /** For "return" only. */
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
  /** The repository's own pipeline: it wins over the template. */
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
  /** The newest run whatever the stage's status is. None before the first, nor after the stage was put back. */
  lastRunId: string | null
  lastRunAt: string | null
  memberIds: string[]
  /** The stage's result comes from an earlier iteration. */
  carried: { fromIteration: number } | null
  /** Something that it was made from has changed since. */
  stale: boolean
  iteration: number | null
  loopReturn: LoopReturn | null
  /** As its run's. Only the whole project tells. */
  waitsFor?: string
  /** As the project's activity has it. */
  device?: string
}

interface StageGate {
  approvedAt: string | null
  /** A member; null with a time of approval: the gate opened by itself. */
  approvedBy: string | null
  /** What the stage's branch ended with by then, here and on the remote. Null: nobody has looked. */
  commits?: string[] | null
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
  /** What the stage's branch ended with, here and on the remote. */
  commits?: string[]
}
export interface FeatureChoice {
  featureId: string
  included: boolean
  movedToBacklog: boolean
  name: string
  description: string
  /** Ids of the backlog items that are done once it is released. */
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
  /** A pause is asked for; the run itself goes on being "running". */
  pauseMode: PauseMode | null
  error: RunError | null
  cost: RunCost | null
  outputs: ArtifactVersionRef[]
  /** Why an automatic gate holds the run for a person. */
  holdReasons: string[]
  toolInvocations: ToolInvocation[]
  /** Who works on it. Null: nobody does, or the service is older and can't say. */
  drive: RunDrive | null
  /** What a queued or running one waits for from a person: "Your answers" */
  waitsFor?: string
}

export interface RunError {
  code: string | null
  message: string
  /** Missing: an older application has told it, or an older service keeps it. */
  way?: WayOn | null
}

interface RunDrive {
  /** Counts up whenever somebody takes the run over or cancels it. */
  number: number
  /** The computer, by the id that it has given itself. */
  device: string
  memberId: string
  /** Since that computer was last heard of. */
  quietMs: number
}

export interface RunInputs {
  params: Record<string, unknown>
  /** Loop projects: what earlier iterations have brought to production, and what waits for this one. */
  shipped?: (ShippedFeature & { iteration: number })[]
  backlog?: BacklogItem[]
}
export interface ShippedFeature {
  id: string
  name: string
  description: string
}
interface RunCost {
  amount: number
  currency: 'USD'
  /** Null: nobody has counted them. */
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
  /** What a person has to do before it can begin. Counts only while nobody has taken the run. */
  waitsFor?: string
  /** As in an approval, for a gate that opens by itself. */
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
  /** From 1 within the run, without gaps. */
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
  /** Missing: an older service can't tell. */
  canceled?: boolean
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
  /** Null: the current version was made by hand. */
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

/** Where to send a file's bytes. The address authorises itself, once. */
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
  /** Not told by an older service. */
  iteration?: number
  /** The phase that mends what later stages found; null for those of the build plan. */
  kind: 'fixes' | null
  status: 'pending' | 'in_progress' | 'merged'
  features: string[]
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
  /** "closed": ended without a release. */
  status: 'running' | 'shipped' | 'closed'
  currentStage: number
  stagesDone: number
  stagesTotal: number
  featureCount: number
  features: ShippedFeature[]
  shippedAt: string | null
  targetDate: string | null
  /** The member who has let it begin, and when. Not told by an older service. */
  startedBy?: string | null
  startedAt?: string | null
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
  /** For a change of the tools. */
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

/** How the pipeline file of the repository stands to the project. */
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
  /** The same without the tool's name. Missing: an older service has told it. */
  trouble?: string
}

export interface IntegrationsSummary {
  connected: number
  mostUrgent: UrgentTool | null
}

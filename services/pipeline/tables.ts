// The tables of projects: their stages, runs, artifacts, build phases, iterations and backlog, the templates that they
// are made from, and what was audited. Most columns are explained by the field of the same name in
// main/session/records.ts. Columns for lists and records hold them as JSON. A stage's number below 0 stands for one that
// was dropped from the pipeline: see history.ts.

import type { Generated } from 'kysely'
import type {
  ArtifactApproval,
  BacklogItem,
  BacklogKind,
  GateMode,
  Iteration,
  PauseMode,
  Phase,
  PhaseTask,
  PipelineKind,
  PipelineTemplate,
  ProjectSource,
  RunLogChunk,
  RunStatus,
  StageKind,
  StageMode,
  StageStatus,
  TaskStatus,
} from '../../main/session/records'

export interface PipelineTables {
  projects: {
    id: string
    workspace_id: string
    name: string
    premise: string
    description: string | null
    repository: string | null
    repository_url: string | null
    branch: string
    source: ProjectSource
    /** Display name of the person who made it. */
    owner: string
    created_at: string
    paused: 0 | 1
    /** The last stage that was completed during the pause: what follows it waits for the end of the pause. */
    follow_up: number | null
    iteration: number
    kind: PipelineKind
    loop: string | null
    template_id: string | null
    template_name: string | null
    template_version: number | null
    pipeline_file: string | null
    last_activity: string
    /** The project's line in the project list, written with every change of the project. */
    card: string
    /** A deleted project answers nobody any more, nor does anything that belongs to it. */
    deleted_at: string | null
    /** Grows with every change that lists of projects show: see project-lists.ts. */
    changes: Generated<number>
  }
  stages: {
    project_id: string
    number: number
    /** The stage's id in the template, by which a newer template finds it again. */
    template_stage_id: string
    name: string
    kind: StageKind
    mode: StageMode | null
    status: StageStatus
    tools: string
    gate_mode: GateMode
    max_attempts: number
    artifact_name: string
    approved_at: string | null
    approved_by: string | null
    approved_commits: string | null
    seen_lines: string | null
    gate_reasons: string
    last_run_id: string | null
    last_run_at: string | null
    carried_from: number | null
    stale: 0 | 1
    iteration: number | null
    loop_return: string | null
    /** The iteration in which it was last completed: completing it twice in one outdates what was made from it. */
    completed_in: number | null
    /** How often its failures have sent the work back in this iteration. */
    returns: number
  }
  approvals: {
    id: string
    project_id: string
    stage_number: number
    iteration: number
    approved_by: string
    approved_at: string
    body: string
  }
  runs: {
    id: string
    /** Numbers all runs in the order of their creation. */
    serial: Generated<number>
    /** The workspace whose list of runs shows it. Null once its project is deleted. */
    workspace_id: string | null
    project_id: string
    stage_number: number
    number: number
    iteration: number
    status: RunStatus
    trigger: 'user' | 'auto'
    triggered_by: string | null
    teammate_id: string | null
    attempt: number
    inputs: string
    created_at: string
    started_at: string | null
    finished_at: string | null
    duration_ms: number | null
    pause_mode: PauseMode | null
    error: string | null
    cost: string | null
    outputs: string
    hold_reasons: string
    /** How many lines its log has: the last one's `seq`. */
    log_lines: number
    /**
     * Grows when somebody takes the run over or cancels it. A computer that works on it by an older number has lost it.
     */
    drive: Generated<number>
    /** The computer and the member that work on it, if any do. */
    drive_device: string | null
    drive_member: string | null
    /** What a person has to do before the run goes on. Nobody works on it meanwhile. */
    waits_for: string | null
  }
  /** When the computer that works on a run was last heard of, in ms by the database's own clock. */
  drive_signs: { run_id: string; at: number }
  run_logs: {
    run_id: string
    seq: number
    stream: RunLogChunk['stream']
    tool_invocation_id: string | null
    ts: string
    text: string
  }
  /** The contents of files, whatever they belong to: see storage/contents.ts. */
  contents: {
    id: string
    workspace_id: string
    content_type: string
    size_bytes: number
    /** SHA-256 in hex, known once all bytes have come. */
    checksum: string | null
    /** Hash of the upload address's secret part, until it was used. */
    token_hash: string | null
    /** When it may be removed, unless something has taken it over by then. */
    expires_at: string | null
  }
  artifacts: {
    id: string
    workspace_id: string
    project_id: string
    stage_number: number
    file_name: string
    content_type: string
    current_version: number
    approval: ArtifactApproval
    approved_at: string | null
    created_at: string
    updated_at: string
  }
  artifact_versions: {
    artifact_id: string
    version: number
    note: string | null
    produced_by_run_id: string | null
    approval: ArtifactApproval
    content_id: string
    checksum: string
    size_bytes: number
    created_at: string
  }
  phases: {
    id: string
    project_id: string
    iteration: number
    number: number
    name: string
    kind: Phase['kind']
    status: Phase['status']
    features: string
    /** What it does to the product: see feature-lists.ts. */
    effect: string
    weeks: number | null
    exit_criteria: string
    risks: string
  }
  tasks: {
    id: string
    serial: Generated<number>
    project_id: string
    phase_id: string
    external_id: string | null
    name: string
    status: TaskStatus
    steps: string
    files_changed: string
    pull_request: string | null
    origin: PhaseTask['origin']
    finding_id: string | null
    commit_sha: string | null
    reason: string | null
  }
  iterations: {
    id: string
    project_id: string
    number: number
    status: Iteration['status']
    /** The features that are chosen. */
    features: string
    /** What has become of them: see feature-lists.ts. */
    feature_lists: string
    shipped_at: string | null
    target_date: string | null
    /** The member who has started it. Null on old iterations, like the time. */
    started_by: string | null
    started_at: string | null
    /** How far it had come at its end. Null on the running one, whose progress is the project's. */
    current_stage: number | null
    stages_done: number | null
    stages_total: number | null
  }
  backlog: {
    id: string
    serial: Generated<number>
    project_id: string
    kind: BacklogKind
    title: string
    description: string | null
    status: BacklogItem['status']
    source_type: BacklogItem['source']['type']
    source_id: string | null
    created_iteration: number
    target_iteration: number | null
  }
  templates: {
    id: string
    serial: Generated<number>
    workspace_id: string
    name: string
    description: string
    is_default: 0 | 1
    kind: PipelineKind
    loop: string | null
    stages: string
    version: number
    status: PipelineTemplate['status']
    built_in_key: string | null
    created_at: string
    updated_at: string
    updated_by: string | null
  }
  audit_events: {
    serial: Generated<number>
    project_id: string
    action: string
    target_id: string
    metadata: string
    actor: string
    at: string
  }
}

// Turns rows of the database into the states that the rules work with, and back, and states
// into the records that clients get.

import type { Selectable } from 'kysely'
import type { Project, Run, Stage } from '../../main/session/records'
import { withoutLogin } from './address'
import { shownStage } from './history'
import { currentStage, nextUp, stateOf, WAITING } from './rules/progress'
import type { ProjectState, ProjectWithRuns, RunState, StageState, StageWithRun } from './rules/project-state'
import type { PipelineTables } from './tables'

export type Row<Table extends keyof PipelineTables> = Selectable<PipelineTables[Table]>

const parseNullable = <T>(text: string | null): T | null => (text === null ? null : JSON.parse(text))
/**
 * Null has to stay null: `JSON.stringify(null)` would store the text "null", and a query for empty
 * columns would miss it.
 */
const stringifyNullable = (value: unknown) => (value === null ? null : JSON.stringify(value))

/**
 * The spread takes over all other columns unchanged. A column that holds JSON must be named both
 * here and in `stageRow`, or it is read as text or written as an object.
 */
const readStage = (row: Row<'stages'>): StageState => ({
  ...row,
  tools: JSON.parse(row.tools),
  gate_reasons: JSON.parse(row.gate_reasons),
  loop_return: parseNullable(row.loop_return),
  approved_commits: parseNullable(row.approved_commits),
  seen_lines: parseNullable(row.seen_lines),
})

export const stageRow = (stage: StageState): Row<'stages'> => ({
  ...stage,
  tools: JSON.stringify(stage.tools),
  gate_reasons: JSON.stringify(stage.gate_reasons),
  loop_return: stringifyNullable(stage.loop_return),
  approved_commits: stringifyNullable(stage.approved_commits),
  seen_lines: stringifyNullable(stage.seen_lines),
})

/**
 * The stages keep the order of the rows that are passed in. Nothing sorts them here, so the caller
 * has to.
 */
export const readProject = (row: Row<'projects'>, stages: Row<'stages'>[]): ProjectState => {
  // These two serve the lists of projects, and no rule needs them.
  const { card: _, changes: __, ...project } = row
  return {
    ...project,
    loop: parseNullable(row.loop),
    pipeline_file: parseNullable(row.pipeline_file),
    stages: stages.map(readStage),
  }
}

/**
 * `card` and `changes` aren't part of the state, so the result is not a whole row. An insert has
 * to bring its own `card`, as `createProject` does.
 */
export const projectRow = ({
  stages: _,
  ...project
}: ProjectState): Omit<Row<'projects'>, 'card' | 'changes'> => ({
  ...project,
  loop: stringifyNullable(project.loop),
  pipeline_file: stringifyNullable(project.pipeline_file),
})

/**
 * `quiet_ms` is no column of `runs`. A query may add it, and without it the state has null.
 */
export const readRun = (row: Row<'runs'> & { quiet_ms?: number | null }): RunState => ({
  ...row,
  quiet_ms: row.quiet_ms ?? null,
  inputs: JSON.parse(row.inputs),
  error: parseNullable(row.error),
  cost: parseNullable(row.cost),
  outputs: JSON.parse(row.outputs),
  hold_reasons: JSON.parse(row.hold_reasons),
})

/**
 * `quiet_ms` is taken out again, because writing it would name a column that the table doesn't
 * have.
 */
export const runRow = ({ quiet_ms: _, ...run }: RunState): Row<'runs'> => ({
  ...run,
  inputs: JSON.stringify(run.inputs),
  error: stringifyNullable(run.error),
  cost: stringifyNullable(run.cost),
  outputs: JSON.stringify(run.outputs),
  hold_reasons: JSON.stringify(run.hold_reasons),
})

/** With these, a stage's last run is also its current one. */
const WITH_CURRENT_RUN: readonly Stage['status'][] = ['queued', 'running', 'needs_review', 'failed']

/**
 * Flags are stored as numbers, so `stale` is compared with 1. The gate counts as satisfied by the
 * status alone, not by `approved_at`. The last three fields are left out altogether when they have
 * no value.
 */
export const stageRecord = (stage: StageWithRun): Stage => ({
  projectId: stage.project_id,
  number: stage.number,
  name: stage.name,
  kind: stage.kind,
  mode: stage.mode,
  status: stage.status,
  tools: stage.tools,
  gateMode: stage.gate_mode,
  gate: {
    approvedAt: stage.approved_at,
    approvedBy: stage.approved_by,
    commits: stage.approved_commits,
    seenLines: stage.seen_lines,
    satisfied: stage.status === 'done',
    reasons: stage.gate_reasons,
  },
  maxAttempts: stage.max_attempts,
  artifactName: stage.artifact_name,
  currentRunId: WITH_CURRENT_RUN.includes(stage.status) ? stage.last_run_id : null,
  lastRunId: stage.last_run_id,
  lastRunAt: stage.last_run_at,
  // Who works on a stage is told by the team's overview alone.
  memberIds: [],
  carried: stage.carried_from === null ? null : { fromIteration: stage.carried_from },
  stale: stage.stale === 1,
  iteration: stage.iteration,
  loopReturn: stage.loop_return,
  ...(stage.waitsFor && { waitsFor: stage.waitsFor }),
  ...(stage.device && { device: stage.device }),
  ...(stage.halt && { halt: stage.halt }),
})

/**
 * The phase of the build plan is passed in because the state doesn't hold it. The current stage,
 * the state and what is next up are worked out from the stages on each call, so they can't
 * disagree with them. `withoutLogin` is applied here as well as on input, so an address that was
 * stored by another way also passes through it, and null stays null.
 */
export const projectRecord = (project: ProjectWithRuns, buildPlanPhase: string | null): Project => ({
  id: project.id,
  name: project.name,
  premise: project.premise,
  description: project.description,
  facts: {
    repository: project.repository,
    repositoryUrl: project.repository_url && withoutLogin(project.repository_url),
    branch: project.branch,
    commit: null,
    startDate: project.created_at,
    buildPlanPhase,
    owner: project.owner,
  },
  stages: project.stages.map(stageRecord),
  currentStage: currentStage(project).number,
  paused: project.paused === 1,
  state: stateOf(project),
  lastActivity: project.last_activity,
  iteration: project.iteration,
  pipelineKind: project.kind,
  loop: project.loop,
  templateId: project.template_id,
  templateName: project.template_name,
  templateVersion: project.template_version,
  pipelineFile: project.pipeline_file,
  source: project.source,
  nextUp: nextUp(project),
})

/**
 * `waits_for` may still be set on a run that has moved on, so it is shown only while the status is
 * one of those in `WAITING`.
 */
export const runRecord = (run: RunState): Run => ({
  id: run.id,
  number: run.number,
  projectId: run.project_id,
  // 0 for clients, when the stage was dropped from the pipeline since.
  stageNumber: shownStage(run.stage_number),
  iteration: run.iteration,
  status: run.status,
  trigger: run.trigger,
  triggeredBy: run.triggered_by,
  teammateId: run.teammate_id,
  attempt: run.attempt,
  inputs: run.inputs,
  startedAt: run.started_at,
  finishedAt: run.finished_at,
  durationMs: run.duration_ms,
  pauseMode: run.pause_mode,
  error: run.error,
  cost: run.cost,
  outputs: run.outputs,
  holdReasons: run.hold_reasons,
  // The service keeps no list of the tools that a run has called.
  toolInvocations: [],
  drive: driveOf(run),
  ...(run.waits_for && WAITING.includes(run.status) && { waitsFor: run.waits_for }),
})

/** Who works on a run. Null: nobody does. */
export function driveOf(run: RunState): Run['drive'] {
  // The device alone decides whether somebody drives the run. The number in `drive` doesn't, and
  // may be set without one.
  if (run.drive_device === null) return null
  // The quiet time is never negative for clients: -40 becomes 0, and so does a time that the query
  // didn't read. A missing member becomes an empty string.
  return {
    number: run.drive,
    device: run.drive_device,
    memberId: run.drive_member ?? '',
    quietMs: Math.max(0, run.quiet_ms ?? 0),
  }
}

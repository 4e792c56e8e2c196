/** A project in any state, for the tests of its pipeline. */
import { STAGE_KINDS, usualStage } from '../../../common/stage-kinds'
import type { LoopPhase, Project, Run, Stage, StageStatus } from '../../../main/session/records'

const PROJECT = 'prj_tidewatch'
/**
 * Stages in one of these statuses point to a run, under the id that `runOf` gives for the same
 * number: stage 3 has `run_3`, and so has `runOf(3)`. A done stage gets null for both run ids,
 * though its `lastRunAt` is set.
 */
const RUN_OF: ReadonlySet<StageStatus> = new Set(['queued', 'running', 'needs_review', 'failed'])

/** The standard stages; those that no status is given for haven't started. */
export const stagesOf = (statuses: StageStatus[], more: Record<number, Partial<Stage>> = {}): Stage[] =>
  STAGE_KINDS.map((kind, index) => {
    // The usual stage's `gate` becomes `gateMode` below, since a stage's own `gate` holds the
    // approval. Fields of `more` are spread last and so win; its keys are stage numbers, which
    // begin at 1.
    const { id: _, gate, ...usual } = usualStage(kind)
    // Matched by position: `['done', 'running']` makes stage 1 done, stage 2 running, and the
    // others not started.
    const status = statuses[index] ?? 'not_started'
    const done = status === 'done'
    return {
      ...usual,
      projectId: PROJECT,
      number: index + 1,
      status,
      gateMode: gate,
      gate: {
        approvedAt: done ? '2026-03-05T14:07:00Z' : null,
        approvedBy: done ? 'mbr_rui12345' : null,
        satisfied: done,
        reasons: [],
      },
      currentRunId: RUN_OF.has(status) ? `run_${index + 1}` : null,
      lastRunId: RUN_OF.has(status) ? `run_${index + 1}` : null,
      lastRunAt: status === 'not_started' ? null : '2026-03-05T13:00:00Z',
      memberIds: [],
      carried: null,
      stale: false,
      iteration: 1,
      loopReturn: null,
      ...more[index + 1],
    }
  })

/**
 * `currentStage` is the first stage that isn't done, or the last one when all are. An empty list
 * throws here, even if `more` sets that field. The merge is shallow: `facts` in `more` replaces
 * the whole object.
 */
export function projectOf(stages: Stage[], more: Partial<Project> = {}): Project {
  return {
    id: PROJECT,
    name: 'Tidewatch',
    premise: 'Warn of storm and tide.',
    description: null,
    facts: {
      repository: 'halden/tidewatch',
      repositoryUrl: 'https://github.com/halden/tidewatch',
      branch: 'main',
      commit: '4f2a91c77aa',
      startDate: '2026-02-11T09:00:00Z',
      buildPlanPhase: null,
      owner: 'Ines Moreau',
    },
    stages,
    currentStage: (stages.find(({ status }) => status !== 'done') ?? stages.at(-1)!).number,
    paused: false,
    state: 'running',
    lastActivity: '2026-03-05T14:07:00Z',
    iteration: 1,
    pipelineKind: 'linear',
    loop: null,
    templateId: 'tpl_standard',
    templateName: 'Standard MVP',
    templateVersion: 4,
    pipelineFile: null,
    source: 'create',
    nextUp: null,
    ...more,
  }
}

/**
 * Both ends count: 5 and 7 give a length of 3, so stages 5, 6 and 7.
 */
const phaseOf = (name: string, first: number, last: number): LoopPhase => ({
  id: `phs_${name}`,
  name,
  stages: Array.from({ length: last - first + 1 }, (_, index) => first + index),
  onFailure: { action: 'pause', returnToStage: null, maxAttempts: null },
})

/** The same as a loop, in its second iteration. */
export const loopOf = (stages: Stage[], more: Partial<Project> = {}) =>
  projectOf(stages, {
    pipelineKind: 'loop',
    iteration: 2,
    loop: {
      reentryStage: 2,
      firstIterationStages: [1, 3, 4],
      carryOver: 'approved_artifacts',
      trigger: 'production_approval',
      phases: [phaseOf('Plan', 1, 4), phaseOf('Build', 5, 7), phaseOf('Deploy', 8, 10)],
    },
    ...more,
  })

/**
 * The start lies six minutes before the call, unlike the fixed dates above, so the elapsed time
 * stays about the same whenever the tests run.
 */
export const runOf = (stageNumber: number, more: Partial<Run> = {}): Run => ({
  id: `run_${stageNumber}`,
  number: 9,
  projectId: PROJECT,
  stageNumber,
  iteration: 1,
  status: 'running',
  trigger: 'user',
  triggeredBy: 'mbr_rui12345',
  teammateId: null,
  attempt: 1,
  inputs: { params: {} },
  startedAt: new Date(Date.now() - 6 * 60_000).toISOString(),
  finishedAt: null,
  durationMs: null,
  pauseMode: null,
  error: null,
  cost: null,
  outputs: [],
  holdReasons: [],
  toolInvocations: [],
  drive: null,
  ...more,
})

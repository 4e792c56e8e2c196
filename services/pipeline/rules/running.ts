// What the new status of a run means for its stage.

import { isClosedRun } from '../../../common/runs'
import { makes, traitsOf } from '../../../common/stage-kinds'
import type { RunStatus } from '../../../main/session/records'
import { complete } from './completing'
import { type Evidence, hasMended, mendable, opensByItself, toleratesFindings } from './gates'
import {
  changeStage,
  isReopened,
  NOT_STARTED,
  type Outcome,
  outcome,
  type ProjectState,
  type RuleRefusal,
  type RunState,
  type StageState,
  stageOf,
} from './project-state'
import { sendBack } from './returning'

/** Codes of failures for which the work isn't to blame: the application has ended, or a server wasn't ready. */
const NOT_THE_WORKS_FAULT: readonly (string | null | undefined)[] = ['interrupted', 'deploy_blocked']

/**
 * Why a run can't take this status, or null. A status may come again, but for "running": it is how an application
 * claims a run, which only one may do.
 */
export function refusedStatus(run: RunState, status: RunStatus): RuleRefusal | null {
  if (status === run.status && status !== 'running') return null
  if (isClosedRun(run)) return { code: 'conflict', message: `Run #${run.number} has already ended.` }
  if (status === run.status) return { code: 'conflict', message: `Run #${run.number} is already running.` }
  if (status === 'queued') return { code: 'conflict', message: `Run #${run.number} has already started.` }
  return null
}

/**
 * How the project goes on once the status of a run has changed. Only the newest run of a stage changes it, and a stage
 * that is done stays done. `earlier` is for a run that has ended without a result: the run whose result the stage had
 * before, perhaps in an earlier iteration. Null: there is none.
 */
export function afterRun(
  project: ProjectState,
  run: RunState,
  evidence: Evidence,
  changedAt: string,
  earlier: RunState | null = null,
): Outcome {
  const stage = stageOf(project, run.stage_number)
  if (!stage || stage.last_run_id !== run.id || stage.status === 'done') return outcome(project)

  const openFindings = evidence.findings.filter(finding => finding.resolution === 'open')
  switch (run.status) {
    case 'queued':
      return outcome(project)
    case 'running':
      return outcome(
        changeStage(project, stage.number, {
          status: 'running',
          last_run_at: run.started_at,
          gate_reasons: [],
        }),
      )
    case 'canceled': {
      // Otherwise a result that had to make room for this run would have to be made anew.
      const isEarlierKept = makes(stage.kind, 'documents') || earlier?.status === 'needs_review'
      const earlierResult = earlier && isEarlierKept ? backInReview(project, earlier) : null
      return outcome(changeStage(project, stage.number, earlierResult ?? NOT_STARTED))
    }
    case 'failed':
      return afterFailure(project, stage, run, openFindings, earlier)
    case 'needs_review':
    case 'done': {
      const fixable = mendable(openFindings)
      if (stage.kind === 'testing' && run.status === 'needs_review' && fixable.length) {
        const sentBack = sendBack(project, stage, run, fixable)
        if (sentBack) return sentBack
      }
      if (opensByItself(stage, run, evidence) || toleratesFindings(project, stage, openFindings)) {
        const { project: next, todo } = complete(project, stage.number, {
          by: null,
          at: changedAt,
          mended: hasMended(evidence.findings),
        })
        return outcome(next, { do: 'accept run', run: run.id }, ...todo)
      }
      return outcome(
        changeStage(project, stage.number, { status: 'needs_review', gate_reasons: run.hold_reasons }),
      )
    }
  }
}

function afterFailure(
  project: ProjectState,
  stage: StageState,
  run: RunState,
  openFindings: Evidence['findings'],
  earlier: RunState | null,
): Outcome {
  // When reworking documents fails, the earlier ones are as good as before.
  const earlierResult = earlier && makes(stage.kind, 'documents') ? backInReview(project, earlier) : null
  const fixable = mendable(openFindings)

  // When work is sent back, stages lose their results. A person who has only asked for a
  // change doesn't mean to give them up.
  const isRework = earlierResult !== null && run.trigger === 'user'
  const needsPeople = openFindings.length > 0 && !fixable.length
  const isNotTheWorksFault = NOT_THE_WORKS_FAULT.includes(run.error?.code)
  const staysHere = isRework || needsPeople || isNotTheWorksFault || traitsOf(stage.kind)?.keepsFailures
  const sentBack = staysHere ? null : sendBack(project, stage, run, fixable)
  return sentBack ?? outcome(changeStage(project, stage.number, earlierResult ?? { status: 'failed' }))
}

/** What changes in a stage that gets back the result of an earlier run, for review. */
function backInReview(project: ProjectState, earlier: RunState): Partial<StageState> {
  const { id, iteration, hold_reasons } = earlier
  return {
    status: 'needs_review',
    last_run_id: id,
    gate_reasons: hold_reasons,
    // The new run had reset these fields, too.
    ...(iteration === project.iteration
      ? { stale: isOutdated(project, earlier) ? 1 : 0 }
      : { iteration, carried_from: iteration }),
  }
}

/** Whether an earlier stage has been approved again since the run was created, or is being changed. */
const isOutdated = ({ stages }: ProjectState, { stage_number, created_at }: RunState): boolean =>
  stages.some(
    stage =>
      stage.number < stage_number &&
      (isReopened(stage) || (stage.approved_at !== null && stage.approved_at > created_at)),
  )

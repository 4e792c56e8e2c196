// What a run's new status does to its stage.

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

/** How runs end whose work didn't fail: the application did, or a server wasn't ready for it. */
const NOT_THE_WORK: readonly (string | null | undefined)[] = ['interrupted', 'deploy_blocked']

/** Why a run can't take this status, or null. Taking the same one again is fine, but only one may claim a run. */
export function refusedStatus(run: RunState, status: RunStatus): RuleRefusal | null {
  if (status === run.status && status !== 'running') return null
  if (isClosedRun(run)) return { code: 'conflict', message: `Run #${run.number} has already ended.` }
  if (status === run.status) return { code: 'conflict', message: `Run #${run.number} is already running.` }
  if (status === 'queued') return { code: 'conflict', message: `Run #${run.number} has already started.` }
  return null
}

/**
 * Called when the status changed. Only a stage's newest run moves it, and a done stage stays done. `earlier` is the
 * stage's newest run whose result waits for approval, or has been approved.
 */
export function afterRun(
  project: ProjectState,
  run: RunState,
  evidence: Evidence,
  at: string,
  earlier: RunState | null = null,
): Outcome {
  const stage = stageOf(project, run.stage_number)
  if (!stage || stage.last_run_id !== run.id || stage.status === 'done') return outcome(project)

  // The earlier documents are as good as before when a rework of them has failed.
  const isKept = makes(stage.kind, 'documents')
  const openFindings = evidence.findings.filter(finding => finding.resolution === 'open')
  const work = mendable(openFindings)
  const isForPeople = openFindings.length > 0 && !work.length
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
      // What was approved once had to make room for the rework, and would otherwise have to be made anew.
      const kept =
        earlier && (isKept || earlier.status === 'needs_review') ? backInReview(project, earlier) : null
      return outcome(changeStage(project, stage.number, kept ?? NOT_STARTED))
    }
    case 'failed': {
      const kept = earlier && isKept ? backInReview(project, earlier) : null
      // Sent back, a stage and those before it lose what they have, and a person who asked for a change hasn't given that up.
      const isAnswered = kept !== null && run.trigger === 'user'
      const stays =
        isAnswered ||
        isForPeople ||
        NOT_THE_WORK.includes(run.error?.code) ||
        traitsOf(stage.kind)?.keepsFailures
      const back = stays ? null : sendBack(project, stage, run, work)
      return back ?? outcome(changeStage(project, stage.number, kept ?? { status: 'failed' }))
    }
    case 'needs_review':
    case 'done': {
      if (stage.kind === 'testing' && run.status === 'needs_review' && work.length) {
        const back = sendBack(project, stage, run, work)
        if (back) return back
      }
      if (opensByItself(stage, run, evidence) || toleratesFindings(project, stage, openFindings)) {
        const { project: next, todo } = complete(project, stage.number, {
          by: null,
          at,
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

function backInReview(project: ProjectState, earlier: RunState): Partial<StageState> {
  const { id, iteration, hold_reasons } = earlier
  return {
    status: 'needs_review',
    last_run_id: id,
    gate_reasons: hold_reasons,
    // Starting over had taken this away, too.
    ...(iteration === project.iteration
      ? { stale: isOutdated(project, earlier) ? 1 : 0 }
      : { iteration, carried_from: iteration }),
  }
}

/** What it was made from has been approved anew since, or is being changed. */
const isOutdated = ({ stages }: ProjectState, { stage_number, created_at }: RunState): boolean =>
  stages.some(
    stage =>
      stage.number < stage_number &&
      (isReopened(stage) || (stage.approved_at !== null && stage.approved_at > created_at)),
  )

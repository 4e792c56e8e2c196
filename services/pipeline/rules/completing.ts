// What follows when a stage is done, and when somebody changes what a done stage has made.

import type { SeenLines } from '../../../common/edits'
import { makes, traitsOf } from '../../../common/stage-kinds'
import {
  changeStage,
  changeStages,
  isReopened,
  type Outcome,
  outcome,
  type ProjectState,
  STARTED_OVER,
  type StageState,
  stageOf,
  type Todo,
} from './project-state'

/** Whether the stage checks or delivers the code, so that it has to be done again for new code. */
const worksOnCode = ({ kind }: StageState) => makes(kind, 'findings', 'deployment')

interface Completed {
  /** The member who approved, or null when the gate opened by itself. */
  by: string | null
  at: string
  /** For checks: whether their run has changed the code. */
  mended?: boolean
  /** The commits that the stage's branch ended with. */
  commits?: string[] | null
  /** How far the logs of the stage's runs were read by whoever has approved. */
  seenLines?: SeenLines | null
}

/** A stage is done: later stages go out of date where they need what it has made, and the next one may start. */
export function complete(
  project: ProjectState,
  number: number,
  { by, at, mended = false, commits = null, seenLines = null }: Completed,
): Outcome {
  const stage = stageOf(project, number)
  if (!stage) return outcome(project)
  let next = changeStage(project, number, {
    status: 'done',
    approved_at: at,
    approved_by: by,
    approved_commits: commits,
    seen_lines: seenLines,
    gate_reasons: [],
    loop_return: null,
    completed_in: project.iteration,
  })

  // Checks that have only looked once more leave the code as it was: what is deployed of it stays validated.
  const hasNewResult = stage.kind !== 'testing' || mended
  if (hasNewResult && stage.completed_in === project.iteration) {
    // The stage was done before in this iteration, and later stages may have used that result.
    next = outdateAfter(next, number)
  } else if (hasNewResult && stage.completed_in !== null && stage.carried_from === null) {
    // The stage was carried over from an earlier iteration and is now done anew: the new run has emptied
    // `carried_from`. What this iteration has made from the old result is out of date.
    next = outdateAfter(next, number, ({ iteration }) => iteration === project.iteration)
  }

  const todo: Todo[] = []
  if (stage.kind === 'implementation') {
    const needsNewCode = (later: StageState) => later.number > number && worksOnCode(later)
    todo.push({ do: 'finish build' })
    todo.push({ do: 'cancel runs', stages: next.stages.filter(needsNewCode).map(later => later.number) })
    next = changeStages(next, needsNewCode, () => STARTED_OVER)
  }
  if (number === next.stages.length) todo.push({ do: 'ship iteration' })

  if (next.paused) {
    // The end of the pause goes on behind the last stage that was completed. Approving an
    // earlier one again doesn't change that.
    return { project: { ...next, follow_up: Math.max(number, next.follow_up ?? 0) }, todo }
  }
  return outcome(next, ...todo, ...whatFollows(next, number))
}

/** Ends the pause of a project, and starts what has waited for that. */
export function resume(project: ProjectState): Outcome {
  const resumed: ProjectState = { ...project, paused: 0, follow_up: null }
  return outcome(resumed, ...(project.follow_up ? whatFollows(resumed, project.follow_up) : []))
}

/** Whether the stage is done only because an earlier iteration has done it. */
const isCarried = ({ status, carried_from }: StageState) => status === 'done' && carried_from !== null

/** What begins by itself once a stage is done. */
function whatFollows(project: ProjectState, number: number): Todo[] {
  const stage = stageOf(project, number)
  const next = project.stages.find(later => later.number > number && !isCarried(later))
  if (stage?.status !== 'done' || next?.status !== 'not_started') return []
  // Behind a gate that has opened by itself, any stage begins. After a person's approval only some kinds do: the application or a person
  // begins the others.
  if (stage.approved_by !== null && !traitsOf(next.kind)?.followsApproval) return []

  const queueRun: Todo = { do: 'queue run', stage: next.number }
  return next.kind === 'deploy_test'
    ? [{ do: 'offer test deployment', stage: next.number }, queueRun]
    : [queueRun]
}

/**
 * The project once something that a stage has made was changed by hand, or by another stage: it needs a review again.
 */
export function afterEdit(project: ProjectState, number: number): ProjectState {
  const stage = stageOf(project, number)
  if (!stage || !(stage.status === 'done' || isReopened(stage))) return project
  return outdateAfter(changeStage(project, number, { status: 'needs_review' }), number)
}

/**
 * The project once another version is on the test environment: its validation is out of date. Null when nothing was
 * validated, so that nothing changes.
 */
export function afterAnotherVersion(project: ProjectState): ProjectState | null {
  const isOutdated = (stage: StageState) =>
    stage.kind === 'validation' && !stage.stale && ['done', 'needs_review', 'running'].includes(stage.status)
  if (!project.stages.some(isOutdated)) return null
  return changeStages(project, isOutdated, () => ({ stale: 1 }))
}

/**
 * The project once a stage, whose number is given, has changed the code: earlier checks are out of date. Null
 * when there are none that could be.
 */
export function afterFix(project: ProjectState, number: number): ProjectState | null {
  const isOutdated = (stage: StageState) =>
    stage.kind === 'testing' && stage.number < number && stage.status === 'done' && !stage.stale
  return project.stages.some(isOutdated) ? changeStages(project, isOutdated, () => ({ stale: 1 })) : null
}

/** Marks finished stages behind the given one as out of date: all of them, or those that `isAffected` picks out. */
const outdateAfter = (
  project: ProjectState,
  number: number,
  isAffected: (stage: StageState) => boolean = () => true,
) =>
  changeStages(
    project,
    stage =>
      stage.number > number &&
      (stage.status === 'done' || stage.status === 'needs_review') &&
      isAffected(stage),
    () => ({ stale: 1 }),
  )

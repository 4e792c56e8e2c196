// What follows when a stage is done, and when somebody changes what a done stage has made.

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

/** The stage checks or delivers the code, so that new code needs it again. */
const worksOnCode = ({ kind }: StageState) => makes(kind, 'findings', 'deployment')

interface Completed {
  /** The member who approved, or null when the gate opened by itself. */
  by: string | null
  at: string
  /** The checks' run has changed the code. */
  mended?: boolean
  /** What the stage's branch ended with. */
  commits?: string[] | null
}

export function complete(
  project: ProjectState,
  number: number,
  { by, at, mended = false, commits = null }: Completed,
): Outcome {
  const stage = stageOf(project, number)
  if (!stage) return outcome(project)
  let next = changeStage(project, number, {
    status: 'done',
    approved_at: at,
    approved_by: by,
    approved_commits: commits,
    gate_reasons: [],
    loop_return: null,
    completed_in: project.iteration,
  })
  // Checks that have only looked once more leave the code as it was: what is deployed of it stays validated.
  const isAsBefore = stage.kind === 'testing' && !mended
  if (!isAsBefore && stage.completed_in === project.iteration) {
    next = outdateAfter(next, number)
  } else if (!isAsBefore && stage.completed_in !== null && stage.carried_from === null) {
    // Carried over and then done anew: what this iteration has made from it before isn't up to date any more.
    next = outdateAfter(next, number, ({ iteration }) => iteration === project.iteration)
  }

  const todo: Todo[] = []
  if (stage.kind === 'implementation') {
    const outdated = (later: StageState) => later.number > number && worksOnCode(later)
    todo.push({ do: 'cancel runs', stages: next.stages.filter(outdated).map(later => later.number) })
    next = changeStages(next, outdated, () => STARTED_OVER)
  }
  if (number === next.stages.length) todo.push({ do: 'ship iteration' })
  if (next.paused) {
    // An earlier stage that is approved once more has nothing waiting behind it.
    return { project: { ...next, follow_up: Math.max(number, next.follow_up ?? 0) }, todo }
  }
  return outcome(next, ...todo, ...whatFollows(next, number))
}

export function resume(project: ProjectState): Outcome {
  const resumed: ProjectState = { ...project, paused: 0, follow_up: null }
  return outcome(resumed, ...(project.follow_up ? whatFollows(resumed, project.follow_up) : []))
}

const isCarried = ({ status, carried_from }: StageState) => status === 'done' && carried_from !== null

function whatFollows(project: ProjectState, number: number): Todo[] {
  const stage = stageOf(project, number)
  const next = project.stages.find(later => later.number > number && !isCarried(later))
  if (stage?.status !== 'done' || next?.status !== 'not_started') return []
  if (stage.approved_by !== null && !traitsOf(next.kind)?.followsApproval) return []
  const queued: Todo = { do: 'queue run', stage: next.number }
  return next.kind === 'deploy_test'
    ? [{ do: 'offer test deployment', stage: next.number }, queued]
    : [queued]
}

/** Something that the stage had made was changed by hand, or by another stage. */
export function afterEdit(project: ProjectState, number: number): ProjectState {
  const stage = stageOf(project, number)
  if (!stage || !(stage.status === 'done' || isReopened(stage))) return project
  return outdateAfter(changeStage(project, number, { status: 'needs_review' }), number)
}

/** What was validated, or is now, isn't what would be released. Null: nothing was. */
export function afterAnotherVersion(project: ProjectState): ProjectState | null {
  const isOutdated = (stage: StageState) =>
    stage.kind === 'validation' && !stage.stale && ['done', 'needs_review', 'running'].includes(stage.status)
  if (!project.stages.some(isOutdated)) return null
  return changeStages(project, isOutdated, () => ({ stale: 1 }))
}

/** A later stage has changed the code since these checks have seen it. Null: none has. */
export function afterFix(project: ProjectState, number: number): ProjectState | null {
  const isOutdated = (stage: StageState) =>
    stage.kind === 'testing' && stage.number < number && stage.status === 'done' && !stage.stale
  return project.stages.some(isOutdated) ? changeStages(project, isOutdated, () => ({ stale: 1 })) : null
}

const outdateAfter = (
  project: ProjectState,
  number: number,
  which: (stage: StageState) => boolean = () => true,
) =>
  changeStages(
    project,
    stage =>
      stage.number > number && (stage.status === 'done' || stage.status === 'needs_review') && which(stage),
    () => ({ stale: 1 }),
  )

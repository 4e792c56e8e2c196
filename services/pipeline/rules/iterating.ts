// A loop's next iteration: what is carried over, and what starts anew.

import { isMadeOnce } from '../../../common/iterations'
import {
  type Outcome,
  outcome,
  type ProjectState,
  type RuleRefusal,
  STARTED_OVER,
  type StageState,
} from './project-state'

/** Why the next iteration can't start now, or null. With `force` it may, though this one isn't released. */
export function refusedIteration(project: ProjectState, force: boolean): RuleRefusal | null {
  if (!project.loop) return { code: 'invalid_state', message: 'This pipeline runs once, without iterations.' }
  if (project.stages.some(({ status }) => status === 'queued' || status === 'running')) {
    return { code: 'conflict', message: 'A stage is still under way. Wait for it or stop it first.' }
  }
  if (!force && project.stages.at(-1)?.status !== 'done') {
    return {
      code: 'iteration_not_shipped',
      message: `Iteration ${project.iteration} isn’t in production yet.`,
    }
  }
  return null
}

export function nextIteration(project: ProjectState): Outcome {
  const { iteration } = project
  const isCarriedOver = (stage: StageState) =>
    stage.status === 'done' && isMadeOnce(project.loop, stage.number)

  const stages = project.stages.map((stage): StageState => {
    if (!isCarriedOver(stage)) return { ...stage, ...STARTED_OVER, loop_return: null, returns: 0 }
    // The iteration that has made the stage's result, however often it is carried over.
    return { ...stage, carried_from: stage.carried_from ?? stage.iteration ?? iteration, returns: 0 }
  })
  const restarted = project.stages.filter(stage => !isCarriedOver(stage)).map(({ number }) => number)
  return outcome(
    { ...project, stages, iteration: iteration + 1, follow_up: null },
    { do: 'cancel runs', stages: restarted },
  )
}

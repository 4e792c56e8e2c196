// A loop's next iteration: what is carried over, and what starts anew.

import { isMadeOnce } from '../../../common/iterations'
import {
  changeStages,
  type Outcome,
  outcome,
  type ProjectState,
  type RuleRefusal,
  STARTED_OVER,
  type StageState,
} from './project-state'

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
  const kept = (stage: StageState) => stage.status === 'done' && isMadeOnce(project.loop, stage.number)

  const carried = changeStages(project, kept, stage => ({
    carried_from: stage.carried_from ?? stage.iteration ?? iteration,
  }))
  const next = changeStages(
    carried,
    stage => !kept(stage),
    () => ({ ...STARTED_OVER, loop_return: null }),
  )
  return outcome(
    {
      ...changeStages(
        next,
        () => true,
        () => ({ returns: 0 }),
      ),
      iteration: iteration + 1,
      follow_up: null,
    },
    { do: 'cancel runs', stages: next.stages.filter(stage => !kept(stage)).map(({ number }) => number) },
  )
}

// In a loop, a stage that fails can send the work back to an earlier one.

import { pad2 } from '../../../common/texts'
import type { ReturnOrigin } from '../../../main/session/records'
import {
  changeStage,
  changeStages,
  type Outcome,
  outcome,
  type ProjectState,
  type RunState,
  STARTED_OVER,
  type StageState,
  stageOf,
  type Todo,
} from './project-state'

/**
 * Sends the work back from a failed stage to an earlier one, as the loop's rule for the stage says. Null when it stays
 * where it is: there is no such rule, no attempt is left, or the project is paused.
 */
export function sendBack(
  project: ProjectState,
  stage: StageState,
  run: RunState,
  openFindings: { id: string }[],
): Outcome | null {
  const phase = project.loop?.phases.find(({ stages }) => stages.includes(stage.number))
  const { action, returnToStage, maxAttempts } = phase?.onFailure ?? {}
  if (!phase || action !== 'return' || !maxAttempts) return null
  const target = returnToStage ? stageOf(project, returnToStage) : undefined
  if (!target || target.number >= stage.number) return null

  // How often this phase has sent the work back in this iteration, with this time.
  const attempts = project.stages
    .filter(({ number }) => phase.stages.includes(number))
    .reduce((sum, { returns }) => sum + returns, 1)
  if (project.paused || attempts > maxAttempts) return null

  const origin: ReturnOrigin = {
    stageNumber: stage.number,
    runId: run.id,
    reasons: reasonsOf(run, openFindings.length),
    findingIds: openFindings.map(({ id }) => id),
  }
  const startsOver = ({ number }: StageState) => number > target.number && number <= stage.number
  let next = changeStages(project, startsOver, () => STARTED_OVER)
  next = changeStage(next, stage.number, { returns: stage.returns + 1 })
  next = changeStage(next, target.number, {
    loop_return: { iteration: project.iteration, from: origin, attempts, maxAttempts },
  })

  const todo: Todo[] = [
    { do: 'send run back', run: run.id, to: `stage ${pad2(target.number)} · ${target.name}` },
    { do: 'cancel runs', stages: next.stages.filter(startsOver).map(({ number }) => number) },
  ]
  if (target.kind === 'implementation') todo.push({ do: 'create fix tasks', run: run.id })
  // The first attempt came before any return.
  todo.push({ do: 'queue run', stage: target.number, returned: origin, attempt: attempts + 1 })
  return outcome(next, ...todo)
}

function reasonsOf(run: RunState, openFindings: number): string[] {
  if (run.hold_reasons.length) return run.hold_reasons
  if (run.error) return [run.error.message]
  if (!openFindings) return []
  return [openFindings === 1 ? '1 finding is open.' : `${openFindings} findings are open.`]
}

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

/** Null when the work stays where it is: no such rule, no attempts left, or nothing may start now. */
export function sendBack(
  project: ProjectState,
  stage: StageState,
  run: RunState,
  openFindings: { id: string }[],
): Outcome | null {
  const phase = project.loop?.phases.find(({ stages }) => stages.includes(stage.number))
  const { action, returnToStage, maxAttempts } = phase?.onFailure ?? {}
  const target = returnToStage ? stageOf(project, returnToStage) : undefined
  if (!phase || action !== 'return' || !maxAttempts || !target || target.number >= stage.number) return null
  const attempts = project.stages
    .filter(({ number }) => phase.stages.includes(number))
    .reduce((sum, { returns }) => sum + returns, 1)
  if (project.paused || attempts > maxAttempts) return null

  const from: ReturnOrigin = {
    stageNumber: stage.number,
    runId: run.id,
    reasons: reasonsOf(run, openFindings.length),
    findingIds: openFindings.map(({ id }) => id),
  }
  const between = (one: StageState) => one.number > target.number && one.number <= stage.number
  let next = changeStages(project, between, () => STARTED_OVER)
  next = changeStage(next, stage.number, { returns: stage.returns + 1 })
  next = changeStage(next, target.number, {
    loop_return: { iteration: project.iteration, from, attempts, maxAttempts },
  })

  const todo: Todo[] = [
    { do: 'send run back', run: run.id, to: `stage ${pad2(target.number)} · ${target.name}` },
    { do: 'cancel runs', stages: next.stages.filter(between).map(({ number }) => number) },
  ]
  if (target.kind === 'implementation') todo.push({ do: 'create fix tasks', run: run.id })
  todo.push({ do: 'queue run', stage: target.number, returned: from, attempt: attempts + 1 })
  return outcome(next, ...todo)
}

function reasonsOf(run: RunState, findings: number): string[] {
  if (run.hold_reasons.length) return run.hold_reasons
  if (run.error) return [run.error.message]
  return findings ? [findings === 1 ? '1 finding is open.' : `${findings} findings are open.`] : []
}

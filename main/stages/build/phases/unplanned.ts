// An iteration of a loop that has nothing new to build, because its plan is still that of an earlier one.

import type { Stage } from '../../../session/records'
import { plannerOf, type Stage06Memory } from './memory'
import type { UnplannedIteration } from './records'
import { currentReturn } from './returns'

/** Null: there is something to build, or it is all built. */
export function unplannedIteration(record: Stage06Memory): UnplannedIteration | null {
  const { project, stage, phases } = record
  const { iteration } = project
  if (!Number.isInteger(iteration) || iteration < 2 || phases.length || currentReturn(record)) return null

  // What there is to build comes from the build plan, or without one from all stages before this one.
  const planner = plannerOf(project, stage)
  const sources = planner ? [planner] : project.stages.filter(({ number }) => number < stage.number)
  const isNew = (source: Stage) => !source.carried && (source.iteration ?? iteration) >= iteration
  if (sources.some(isNew)) return null

  const plan = planner && {
    number: planner.number,
    name: planner.name,
    artifactName: planner.artifactName || 'Build-plan.md',
    fromIteration: planner.carried?.fromIteration ?? planner.iteration,
  }
  return { iteration, plan }
}

export const unplannedMessage = ({ iteration, plan }: UnplannedIteration): string =>
  plan
    ? `Iteration ${iteration} has nothing to build yet: ${plan.artifactName} is from iteration ${plan.fromIteration ?? iteration - 1}, and its phases are already built.`
    : `Iteration ${iteration} has nothing to build yet: the earlier stages are carried over from the last iteration, and it is already built.`

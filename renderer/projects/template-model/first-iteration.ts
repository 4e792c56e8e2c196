/**
 * Which stages of a loop run in the first iteration only. Their documents stay approved later on, so only stages that
 * write documents can be left out, and a feature list never without the build plan that is made from it.
 */
import { firstIterationIds, isDocumentStage } from '../../../common/pipelines'
import type { CarryOver, TemplateLoop, TemplateStage } from '../../../main/session/records'

const idsOf = (stages: readonly TemplateStage[]) => stages.map(stage => stage.id)

export const carryOverOf = (firstIterationStageIds: readonly string[]): CarryOver =>
  firstIterationStageIds.length ? 'approved_artifacts' : 'none'

/** The loop with its list of first-iteration stages written out. Loops that nobody has changed by hand may lack it. */
export function withFirstIteration(loop: TemplateLoop, stages: readonly TemplateStage[]): TemplateLoop {
  const firstIterationStageIds = firstIterationIds(loop, stages)
  return { ...loop, carryOver: carryOverOf(firstIterationStageIds), firstIterationStageIds }
}

/** The ids of each build plan's stage and of the feature list's before it, from which the plan is made. */
export function planPairs(stages: readonly TemplateStage[]): [features: string, plan: string][] {
  const pairs: [string, string][] = []
  let features: string | null = null
  for (const { id, kind } of stages) {
    if (kind === 'features') features = id
    if (kind === 'phase_breakdown' && features !== null) pairs.push([features, id])
  }
  return pairs
}

/** The stages that can only be chosen together with this one, itself included. */
function linkedStageIds(stages: readonly TemplateStage[], stageId: string): string[] {
  const pairs = planPairs(stages)
  const linked = new Set([stageId])

  // A stage can be in several pairs, so each one that joins may bring others along.
  let lastSize = 0
  while (linked.size > lastSize) {
    lastSize = linked.size
    for (const pair of pairs) {
      if (pair.some(id => linked.has(id))) {
        for (const id of pair) linked.add(id)
      }
    }
  }
  return idsOf(stages).filter(id => linked.has(id))
}

/** The first feature list and build plan of which only one is left out of later iterations. Null when all are together. */
export function splitPlanPair(loop: TemplateLoop, stages: readonly TemplateStage[]) {
  const chosenIds = firstIterationIds(loop, stages)
  const splitPair = planPairs(stages).find(
    ([features, plan]) => chosenIds.includes(features) !== chosenIds.includes(plan),
  )
  return splitPair ?? null
}

/** Lets a stage, and those that are linked to it, run in the first iteration only, or in every iteration again. */
export function toggleFirstIteration(
  loop: TemplateLoop,
  stages: readonly TemplateStage[],
  stageId: string,
  isFirstOnly: boolean,
): Required<Pick<TemplateLoop, 'carryOver' | 'firstIterationStageIds'>> {
  const chosenIds = new Set(firstIterationIds(loop, stages))
  const stage = stages.find(({ id }) => id === stageId)
  const isChosen = isFirstOnly && stage !== undefined && isDocumentStage(stage)
  for (const id of linkedStageIds(stages, stageId)) {
    if (isChosen) chosenIds.add(id)
    else chosenIds.delete(id)
  }
  const firstIterationStageIds = idsOf(stages).filter(id => chosenIds.has(id))
  return { carryOver: carryOverOf(firstIterationStageIds), firstIterationStageIds }
}

/**
 * Which stages of a loop run in the first iteration only. Their documents stay approved later on, so only stages that
 * write documents can be left out, and a feature list never without the build plan that is made from it.
 */
import { firstIterationIds, isDocumentStage } from '../../../common/pipelines'
import type { CarryOver, TemplateLoop, TemplateStage } from '../../../main/session/records'

const idsOf = (stages: readonly TemplateStage[]) => stages.map(stage => stage.id)

export const carryOverOf = (firstIterationStageIds: readonly string[]): CarryOver =>
  firstIterationStageIds.length ? 'approved_artifacts' : 'none'

/** The loop with its choice spelled out, whether or not it was made by hand. */
export function withFirstIteration(loop: TemplateLoop, stages: readonly TemplateStage[]): TemplateLoop {
  const firstIterationStageIds = firstIterationIds(loop, stages)
  return { ...loop, carryOver: carryOverOf(firstIterationStageIds), firstIterationStageIds }
}

/** Each build plan with the feature list before it, by their ids. */
export function planPairs(stages: readonly TemplateStage[]): [features: string, plan: string][] {
  const pairs: [string, string][] = []
  let features: string | null = null
  for (const { id, kind } of stages) {
    if (kind === 'features') features = id
    if (kind === 'phase_breakdown' && features !== null) pairs.push([features, id])
  }
  return pairs
}

/** The stages that change sides together with this one, itself included. */
export function linkedStageIds(stages: readonly TemplateStage[], stageId: string): string[] {
  const pairs = planPairs(stages)
  const linked = new Set([stageId])
  for (let before = 0; before < linked.size; ) {
    before = linked.size
    for (const pair of pairs) {
      if (pair.some(id => linked.has(id))) {
        for (const id of pair) linked.add(id)
      }
    }
  }
  return idsOf(stages).filter(id => linked.has(id))
}

/** The first feature list that runs at other times than its build plan. */
export function splitPlanPair(loop: TemplateLoop, stages: readonly TemplateStage[]) {
  const chosen = firstIterationIds(loop, stages)
  return (
    planPairs(stages).find(([features, plan]) => chosen.includes(features) !== chosen.includes(plan)) ?? null
  )
}

export function toggleFirstIteration(
  loop: TemplateLoop,
  stages: readonly TemplateStage[],
  stageId: string,
  on: boolean,
): Required<Pick<TemplateLoop, 'carryOver' | 'firstIterationStageIds'>> {
  const chosen = new Set(firstIterationIds(loop, stages))
  const stage = stages.find(({ id }) => id === stageId)
  const joins = on && stage !== undefined && isDocumentStage(stage)
  for (const id of linkedStageIds(stages, stageId)) {
    if (joins) chosen.add(id)
    else chosen.delete(id)
  }
  const firstIterationStageIds = idsOf(stages).filter(id => chosen.has(id))
  return { carryOver: carryOverOf(firstIterationStageIds), firstIterationStageIds }
}

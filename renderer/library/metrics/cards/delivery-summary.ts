/** What a project took against what a human team was estimated to need for it. */
import type { AgentMetrics, DeliveryStage } from '../../../../main/pipeline/records'

type Delivery = AgentMetrics['delivery']

export const actualHours = ({ agentHours, humanHours }: DeliveryStage) => agentHours + humanHours

/** Which part of its estimate a stage didn't need, as 0.25. Null until it is approved, and without an estimate. */
export const savedShareOf = (stage: DeliveryStage) =>
  stage.completed && stage.estimateHours ? 1 - actualHours(stage) / stage.estimateHours : null

export function deliverySummary({ stages, hourlyRateUsd }: Pick<Delivery, 'stages' | 'hourlyRateUsd'>) {
  // What was saved is only known of stages that are approved.
  const comparable = stages.filter(stage => savedShareOf(stage) !== null)
  const comparableEstimate = sumOf(comparable, estimateOf)
  const comparableActual = sumOf(comparable, actualHours)

  const estimateHours = sumOf(stages, estimateOf)
  const humanHours = sumOf(stages, stage => stage.humanHours)
  const agentCost = sumOf(stages, stage => stage.agentCostUsd)
  const peopleCost = humanHours * hourlyRateUsd

  return {
    estimateHours,
    agentHours: sumOf(stages, stage => stage.agentHours),
    humanHours,
    actualHours: sumOf(stages, actualHours),
    savedHours: comparable.length ? comparableEstimate - comparableActual : null,
    savedShare: comparableEstimate ? 1 - comparableActual / comparableEstimate : null,
    speedup: comparableActual ? comparableEstimate / comparableActual : null,
    estimatedCost: estimateHours * hourlyRateUsd,
    agentCost,
    peopleCost,
    actualCost: agentCost + peopleCost,
    /** Whether a stage that has an estimate isn't approved yet, so that the saved time leaves it out. */
    partial: stages.some(stage => stage.estimateHours && !stage.completed),
    /** The hours that the longest bar stands for. */
    scale: Math.max(0, ...stages.flatMap(stage => [estimateOf(stage), actualHours(stage)])),
  }
}

const estimateOf = ({ estimateHours }: DeliveryStage) => estimateHours ?? 0

const sumOf = (stages: readonly DeliveryStage[], figureOf: (stage: DeliveryStage) => number) =>
  stages.reduce((total, stage) => total + figureOf(stage), 0)

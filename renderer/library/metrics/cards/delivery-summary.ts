/** What a project took against what a human team was estimated to need for it. */
import type { AgentMetrics, DeliveryStage } from '../../../../main/pipeline/records'

type Delivery = AgentMetrics['delivery']

export const actualHours = ({ agentHours, humanHours }: DeliveryStage) => agentHours + humanHours

/** Which part of the estimate a stage didn't need; only known once it is approved. */
export const savedShareOf = (stage: DeliveryStage) =>
  stage.completed && stage.estimateHours ? 1 - actualHours(stage) / stage.estimateHours : null

export function deliverySummary({ stages, hourlyRateUsd }: Pick<Delivery, 'stages' | 'hourlyRateUsd'>) {
  const finished = stages.filter(stage => savedShareOf(stage) !== null)
  const finishedEstimate = sum(finished, estimated)
  const finishedActual = sum(finished, actualHours)
  const estimateHours = sum(stages, estimated)
  const humanHours = sum(stages, stage => stage.humanHours)
  const agentCost = sum(stages, stage => stage.agentCostUsd)
  const peopleCost = humanHours * hourlyRateUsd
  return {
    estimateHours,
    agentHours: sum(stages, stage => stage.agentHours),
    humanHours,
    actualHours: sum(stages, actualHours),
    savedHours: finished.length ? finishedEstimate - finishedActual : null,
    savedShare: finishedEstimate ? 1 - finishedActual / finishedEstimate : null,
    speedup: finishedActual ? finishedEstimate / finishedActual : null,
    estimatedCost: estimateHours * hourlyRateUsd,
    agentCost,
    peopleCost,
    actualCost: agentCost + peopleCost,
    /** Some of what was estimated isn't approved yet, and so not part of what was saved. */
    partial: stages.some(stage => stage.estimateHours && !stage.completed),
    /** The hours that the longest bar stands for. */
    scale: Math.max(0, ...stages.flatMap(stage => [estimated(stage), actualHours(stage)])),
  }
}

const estimated = ({ estimateHours }: DeliveryStage) => estimateHours ?? 0

const sum = (stages: readonly DeliveryStage[], of: (stage: DeliveryStage) => number) =>
  stages.reduce((total, stage) => total + of(stage), 0)

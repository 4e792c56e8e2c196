/*
 * Checks the sums that the delivery card and its table are built on. Each case lists stages and
 * only those figures of the summary that matter to it, as toMatchObject ignores the rest.
 */
import { expect, test } from 'vitest'
import type { DeliveryStage } from '../../../../main/pipeline/records'
import { deliverySummary } from './delivery-summary'

/**
 * Every stage gets the same number, name and agent cost of 2 dollars, since the summary adds
 * stages up without looking at their identity.
 */
const stage = (
  estimateHours: number | null,
  agentHours: number,
  humanHours: number,
  completed = true,
): DeliveryStage => ({
  stageNumber: 1,
  name: 'Premise',
  estimateHours,
  agentHours,
  humanHours,
  agentCostUsd: 2,
  completed,
})
type Summary = ReturnType<typeof deliverySummary>

// In the mixed case only the first stage is both approved and estimated, so 10 - 2 = 8 hours are
// saved, though all four add up to 40 estimated and 28 actual hours. In the first case, one human
// hour at 65 plus 2 for the agent makes 67.
test.each<[string, DeliveryStage[], Partial<Summary>]>([
  [
    'an approved stage',
    [stage(10, 1.5, 1)],
    {
      savedHours: 7.5,
      savedShare: 0.75,
      speedup: 4,
      estimatedCost: 650,
      peopleCost: 65,
      actualCost: 67,
      partial: false,
      scale: 10,
    },
  ],
  [
    'the same before it is approved',
    [stage(10, 1.5, 1, false)],
    { savedHours: null, savedShare: null, speedup: null, actualHours: 2.5, partial: true },
  ],
  ['one that took longer', [stage(2, 1, 2)], { savedHours: -1, savedShare: -0.5, speedup: 2 / 3, scale: 3 }],
  [
    'what has no estimate counts, but saves nothing',
    [stage(10, 1, 1), stage(null, 20, 5), stage(0, 1, 0), stage(30, 0, 0, false)],
    {
      estimateHours: 40,
      actualHours: 28,
      savedHours: 8,
      savedShare: 0.8,
      speedup: 5,
      partial: true,
      scale: 30,
    },
  ],
  ['approved without any work', [stage(4, 0, 0)], { savedHours: 4, savedShare: 1, speedup: null }],
  ['nothing', [], { savedHours: null, savedShare: null, speedup: null, estimatedCost: 0, scale: 0 }],
])('%s', (_, stages, summary) =>
  expect(deliverySummary({ stages, hourlyRateUsd: 65 })).toMatchObject(summary),
)

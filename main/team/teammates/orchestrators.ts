// Orchestrators are AI teammates who own no stage, and hand work on to those who do.

import type { Teammate } from '../records'

export const isOrchestrator = ({ preset }: Pick<Teammate, 'preset'>): boolean => preset === 'orchestrator'

/** Whether the teammates' work goes on by itself: it does while there is an orchestrator who isn't paused. */
export const isOrchestrated = (teammates: readonly Teammate[]): boolean =>
  teammates.some(mate => isOrchestrator(mate) && !mate.paused)

// Who hands the teammates' work on.

import type { Teammate } from '../records'

/** An orchestrator owns no stage itself. */
export const isOrchestrator = ({ preset }: Pick<Teammate, 'preset'>): boolean => preset === 'orchestrator'

/** While one is there and isn't paused, the others' work goes on by itself. */
export const isOrchestrated = (teammates: readonly Teammate[]): boolean =>
  teammates.some(mate => isOrchestrator(mate) && !mate.paused)

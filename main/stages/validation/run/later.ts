// What follows on a validation. The folder that fixes the product hands it in; without it a validation stands alone.

import type { Stage09Memory } from '../memory'

/** How a validation came to its end on this computer. */
export type RunOutcome =
  /** Every requirement has its verdict. */
  | 'validated'
  | 'failed'
  /** By the user, or because somebody else has the run now. */
  | 'stopped'

interface Around {
  begins(record: Stage09Memory, by: 'user' | 'autopilot'): void
  /** The record is free again. */
  ended(record: Stage09Memory, outcome: RunOutcome): void
}

const around: Around = { begins: () => {}, ended: () => {} }

export const handInToRun = (parts: Partial<Around>): void => void Object.assign(around, parts)

export const aroundRun = (): Readonly<Around> => around

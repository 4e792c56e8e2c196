// The events of stage 04 that tell what is in the design: the record reads on from them.

import type { RunLogChunk } from '../../../session/records'
import { eventLine } from '../event-line'
import type { ReadInventory } from './memory'
import type { ScreensInventory } from './records'

/**
 * Right after the agent's turn: from then on "Try again" only reads back, and nobody pays for it twice. `design`: the digest of
 * the design file when the turn began.
 */
export const drawnLine = (inventory: ScreensInventory, design: string | null): RunLogChunk =>
  eventLine({ type: 'drawn', inventory, over: { design, endedAt: Date.now() } })

/** `sync`: nobody has designed anything, it is what the tool shows now. */
export const inventoryLine = (inventory: ReadInventory, sync: boolean): RunLogChunk =>
  eventLine({ type: 'inventory', ...inventory, sync })

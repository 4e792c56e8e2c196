// Writes the events of stage 04 that say which screens the design has. The record is folded from them.

import type { RunLogChunk } from '../../../session/records'
import { eventLine } from '../event-line'
import type { InventoryReadBack } from './memory'
import type { ScreensInventory } from './records'

/**
 * Written right after the agent's turn: from then on "Try again" only reads the screens back, and nobody pays for the turn twice.
 * `design`: the digest of the design file when the turn began.
 */
export const drawnLine = (inventory: ScreensInventory, design: string | null): RunLogChunk =>
  eventLine({ type: 'drawn', inventory, over: { design, endedAt: Date.now() } })

/** `sync`: the screens were only read from the design tool again, without an agent's turn. */
export const inventoryLine = (inventory: InventoryReadBack, { sync }: { sync: boolean }): RunLogChunk =>
  eventLine({ type: 'inventory', ...inventory, sync })

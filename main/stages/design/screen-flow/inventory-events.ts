// The events of stage 04 that tell what is in the design: the record reads on from them.

import type { RunLogChunk } from '../../../session/records'
import { asItIs, line } from '../../common/log'
import type { ReadInventory } from './memory'
import type { ScreensInventory } from './records'

/** Screens and features are found again by their ids. */
const withIds = <I extends ScreensInventory>(inventory: I): I => ({
  ...inventory,
  screens: inventory.screens.map(screen => {
    const { id, nodeId, features } = screen
    return { ...screen, ...(asItIs({ id, nodeId, features }) as object) }
  }),
  flows: inventory.flows.map(flow => {
    const { id, steps, features } = flow
    return { ...flow, ...(asItIs({ id, steps, features }) as object) }
  }),
})

/** Right after the agent's turn: from then on "Try again" only reads back, and nobody pays for it twice. */
export const drawnLine = (inventory: ScreensInventory): RunLogChunk =>
  line.event({ type: 'drawn', inventory: withIds(inventory) })

/** `sync`: nobody has designed anything, it is what the tool shows now. */
export const inventoryLine = (inventory: ReadInventory, sync: boolean): RunLogChunk =>
  line.event({ type: 'inventory', ...withIds(inventory), sync })

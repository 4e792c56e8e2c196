// Reads the design as Pen.dev shows it: which frames answer to the screens, their pictures, and the whole document.

import { idOf, oneLine, uniqueId, visibleText } from '../../common/text'
import type { Screen, ScreensInventory, ShownScreen } from '../screen-flow/records'
import { doubtOf } from '../thumbnails'
import { apart } from './apart'
import { readPenFile } from './file'
import type { ReadBack } from './records'
import { COMPONENTS, exportPng, type Frame, OUTLINE, TOP_FRAMES, wholeNode } from './scripts'
import type { Session } from './session'
import { renewThumbnails } from './thumbnails'
import type { ShownNodes } from './whole'

const MOST_COMPONENTS = 200
const LONGEST_NAME = 200

/** A frame answers to one screen at most: by its id, else by the mark that it was drawn with, else by its name. */
export function matchFrames(screens: readonly Screen[], frames: readonly Frame[]): ShownScreen[] {
  const free = new Set(frames.filter(({ reusable }) => !reusable))
  const all = [...free]
  const plain = (name: string) => name.trim().toLowerCase()
  return screens.map(({ id, nodeId, name, purpose, features }) => {
    const screen = { id, nodeId, name, purpose, features }
    const frame = [
      all.find(each => each.id === nodeId),
      all.find(each => each.screen === id),
      all.find(each => plain(each.name) === plain(name)),
    ].find(candidate => candidate && free.delete(candidate))
    if (!frame) return { ...screen, found: false, width: null, height: null }
    return { ...screen, nodeId: frame.id, found: true, width: frame.width, height: frame.height }
  })
}

/**
 * The frames that were drawn for screens which the agent has left out of its list, or never got to list: whatever is in the
 * design is approved with it. `known`: the screens before.
 */
function unlistedFrames(
  listed: readonly ShownScreen[],
  frames: readonly Frame[],
  known: readonly ShownScreen[],
): ShownScreen[] {
  const used = new Set(listed.map(({ nodeId }) => nodeId))
  const ids = new Set(listed.map(({ id }) => id))
  const taken = new Set(ids)
  return frames.flatMap(({ id: nodeId, name, screen, reusable, width, height }): ShownScreen[] => {
    // Others for a listed screen are its states.
    if (!screen || reusable || used.has(nodeId) || ids.has(screen)) return []
    const found = { nodeId, found: true, width, height }
    const before = known.find(({ id, doubt }) => id === screen && doubt !== 'unlisted' && !taken.has(id))
    const id = before?.id ?? uniqueId(idOf(screen, 'screen'), taken)
    taken.add(id)
    if (before) {
      return [{ id, name: before.name, purpose: before.purpose, features: before.features, ...found }]
    }
    const shown = oneLine(visibleText(name), LONGEST_NAME) || id
    return [{ id, name: shown, purpose: '', features: [], ...found, doubt: 'unlisted' }]
  })
}

type Talk = Pick<Session, 'execute' | 'print'>

/** What Pen.dev has in memory. */
export async function nodesShown({ execute, print }: Talk): Promise<ShownNodes> {
  const { ids, ...rest } = await execute<{ ids: unknown[] } & Omit<ShownNodes, 'nodes'>>(OUTLINE)
  const nodes: Uint8Array[] = []
  for (const id of ids) nodes.push(Buffer.from(await print(wholeNode(id))))
  return { nodes, ...rest }
}

export async function readBack(
  session: Talk,
  checkout: string,
  inventory: ScreensInventory,
  known?: readonly ShownScreen[],
): Promise<ReadBack> {
  const { execute } = session
  const frames = await execute<Frame[]>(TOP_FRAMES)
  const listed = matchFrames(inventory.screens, frames)
  const all = [...listed, ...(known ? unlistedFrames(listed, frames, known) : [])]
  const components = inventory.components.length
    ? inventory.components
    : (await execute<string[]>(COMPONENTS))
        .slice(0, MOST_COMPONENTS)
        .map(name => oneLine(visibleText(name), LONGEST_NAME))
  const pictures = await renewThumbnails(checkout, all, (...picture) => execute(exportPng(...picture)))
  const screens = all.map(({ doubt, ...screen }) => ({
    ...screen,
    ...(doubt ? { doubt } : screen.found && doubtOf(pictures.get(screen.nodeId))),
  }))
  const file = await readPenFile(checkout).catch(() => null)
  const live = await apart('read', await nodesShown(session), file)
  const { flows, gaps, breakpoints } = inventory
  return {
    inventory: { screens, flows, gaps, components, breakpoints },
    live,
  }
}

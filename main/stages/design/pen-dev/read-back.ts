// Reads the design from Pen.dev as it is shown there: the frame and the picture of each screen, and the whole document.

import { idOf, oneLine, uniqueId, visibleText } from '../../common/text'
import type { Screen, ScreensInventory, ShownScreen } from '../screen-flow/records'
import { doubtOf } from '../thumbnails'
import { workOnDesign } from './apart'
import { readPenFile } from './file'
import type { ReadBack } from './records'
import { COMPONENTS, exportPng, type Frame, OUTLINE, TOP_FRAMES, wholeNode } from './scripts'
import type { Session } from './session'
import { renewThumbnails } from './thumbnails'
import type { ShownNodes } from './whole'

const MOST_COMPONENTS = 200
/** In characters. */
const LONGEST_NAME = 200

/**
 * Finds the frame of each screen: by its id, else by the screen that it was drawn for, else by its name. No frame is taken for two
 * screens.
 */
export function matchFrames(screens: readonly Screen[], frames: readonly Frame[]): ShownScreen[] {
  const candidates = frames.filter(({ reusable }) => !reusable)
  const freeFrames = new Set(candidates)
  const plain = (name: string) => name.trim().toLowerCase()
  return screens.map(({ id, nodeId, name, purpose, features }) => {
    const screen = { id, nodeId, name, purpose, features }
    const frame = [
      candidates.find(frame => frame.id === nodeId),
      candidates.find(frame => frame.screen === id),
      candidates.find(frame => plain(frame.name) === plain(name)),
    ].find(frame => frame && freeFrames.has(frame))
    if (!frame) return { ...screen, found: false, width: null, height: null }
    freeFrames.delete(frame)
    return { ...screen, nodeId: frame.id, found: true, width: frame.width, height: frame.height }
  })
}

/**
 * Screens for the frames that the agent has left out of its list, or never got to list: people have to see them, since whatever is in the
 * design is approved with it.
 */
function unlistedFrames(
  listed: readonly ShownScreen[],
  frames: readonly Frame[],
  earlierScreens: readonly ShownScreen[],
): ShownScreen[] {
  const listedNodes = new Set(listed.map(({ nodeId }) => nodeId))
  const listedIds = new Set(listed.map(({ id }) => id))
  const takenIds = new Set(listedIds)
  return frames.flatMap(({ id: nodeId, name, screen, reusable, width, height }): ShownScreen[] => {
    // A second frame for a listed screen shows one of its states, and is no screen itself.
    if (!screen || reusable || listedNodes.has(nodeId) || listedIds.has(screen)) return []
    const place = { nodeId, found: true, width, height }

    const earlier = earlierScreens.find(
      ({ id, doubt }) => id === screen && doubt !== 'unlisted' && !takenIds.has(id),
    )
    if (earlier) {
      takenIds.add(earlier.id)
      const { id, name, purpose, features } = earlier
      return [{ id, name, purpose, features, ...place }]
    }

    const id = uniqueId(idOf(screen, 'screen'), takenIds)
    takenIds.add(id)
    const shownName = oneLine(visibleText(name), LONGEST_NAME) || id
    return [{ id, name: shownName, purpose: '', features: [], ...place, doubt: 'unlisted' }]
  })
}

/** The parts of a session that can run scripts. */
type PenScripting = Pick<Session, 'execute' | 'print'>

/** Reads the whole document, node by node: it would be too much for one answer. */
export async function nodesShown({ execute, print }: PenScripting): Promise<ShownNodes> {
  const { ids, ...settings } = await execute<{ ids: unknown[] } & Omit<ShownNodes, 'nodes'>>(OUTLINE)
  const nodes: Uint8Array[] = []
  for (const id of ids) {
    const json = await print(wholeNode(id))
    nodes.push(Buffer.from(json))
  }
  return { nodes, ...settings }
}

/**
 * Finds the frames of the screens that `inventory` lists, and makes new pictures of them. With `earlierScreens`, frames of
 * other screens are taken up as well, and those that are among the earlier ones keep their names. Without, they are left out.
 */
export async function readBack(
  session: PenScripting,
  checkout: string,
  inventory: ScreensInventory,
  earlierScreens?: readonly ShownScreen[],
): Promise<ReadBack> {
  const { execute } = session
  const frames = await execute<Frame[]>(TOP_FRAMES)
  const listed = matchFrames(inventory.screens, frames)
  const unlisted = earlierScreens ? unlistedFrames(listed, frames, earlierScreens) : []
  const allScreens = [...listed, ...unlisted]
  const components = inventory.components.length ? inventory.components : await componentNames(session)

  const pictures = await renewThumbnails(checkout, allScreens, (id, folder, scale) =>
    execute(exportPng(id, folder, scale)),
  )
  // Why a screen can't be taken for finished: it is in no list, or else its picture is missing or empty.
  const screens = allScreens.map(({ doubt, ...screen }) => ({
    ...screen,
    ...(doubt ? { doubt } : screen.found && doubtOf(pictures.get(screen.nodeId))),
  }))

  // The file may be older than what Pen.dev shows, so `live` also tells whether that is saved.
  const file = await readPenFile(checkout).catch(() => null)
  const live = await workOnDesign('readShown', await nodesShown(session), file)
  const { flows, gaps, breakpoints } = inventory
  return {
    inventory: { screens, flows, gaps, components, breakpoints },
    live,
  }
}

async function componentNames({ execute }: PenScripting): Promise<string[]> {
  const names = await execute<string[]>(COMPONENTS)
  return names.slice(0, MOST_COMPONENTS).map(name => oneLine(visibleText(name), LONGEST_NAME))
}

// Reads the design as Pen.dev shows it: which frames answer to the screens, their pictures, and the whole document.

import { idOf, oneLine, uniqueId, visible } from '../../common/text'
import type { Screen, ScreensInventory, ShownScreen } from '../screen-flow/records'
import { doubtOf } from '../thumbnails'
import { digestOfDesign, documentText, sameDocument } from './document'
import { readPenFile } from './file'
import type { ReadBack } from './records'
import { COMPONENTS, exportPng, type Frame, OUTLINE, TOP_FRAMES, wholeNode } from './scripts'
import type { Session } from './session'
import { renewThumbnails } from './thumbnails'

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
export function unlistedFrames(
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
    if (before)
      return [{ id, name: before.name, purpose: before.purpose, features: before.features, ...found }]
    const shown = oneLine(visible(name), LONGEST_NAME) || id
    return [{ id, name: shown, purpose: '', features: [], ...found, doubt: 'unlisted' }]
  })
}

/** What Pen.dev has in memory, as the text of a file. `file` has what it doesn't tell. */
export async function shownText({ execute }: Pick<Session, 'execute'>, file: string | null): Promise<string> {
  const { ids, ...rest } = await execute<{
    ids: unknown[]
    variables?: Record<string, unknown>
    themes?: unknown
  }>(OUTLINE)
  const children: unknown[] = []
  for (const id of ids) children.push(await execute(wholeNode(id)))
  return documentText({ children, ...rest }, file)
}

export async function readBack(
  session: Pick<Session, 'execute'>,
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
        .map(name => oneLine(visible(name), LONGEST_NAME))
  const pictures = await renewThumbnails(checkout, all, (...picture) => execute(exportPng(...picture)))
  const screens = all.map(({ doubt, ...screen }) => ({
    ...screen,
    ...(doubt ? { doubt } : screen.found && doubtOf(pictures.get(screen.nodeId))),
  }))
  const disk = await readPenFile(checkout).catch(() => null)
  const text = await shownText(session, disk)
  const { flows, gaps, breakpoints } = inventory
  return {
    inventory: { screens, flows, gaps, components, breakpoints },
    live: { text, disk: disk === null ? null : digestOfDesign(disk), saved: sameDocument(text, disk) },
  }
}

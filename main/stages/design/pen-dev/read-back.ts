// Reads the design as Pen.dev shows it: which frames answer to the screens, their pictures, and the whole document.

import { oneLine, visible } from '../../common/text'
import type { Screen, ScreensInventory, ShownScreen } from '../screen-flow/records'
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
): Promise<ReadBack> {
  const { execute } = session
  const screens = matchFrames(inventory.screens, await execute<Frame[]>(TOP_FRAMES))
  const components = inventory.components.length
    ? inventory.components
    : (await execute<string[]>(COMPONENTS))
        .slice(0, MOST_COMPONENTS)
        .map(name => oneLine(visible(name), LONGEST_NAME))
  await renewThumbnails(checkout, screens, (...picture) => execute(exportPng(...picture)))
  const disk = await readPenFile(checkout).catch(() => null)
  const text = await shownText(session, disk)
  const { flows, gaps, breakpoints } = inventory
  return {
    inventory: { screens, flows, gaps, components, breakpoints },
    live: { text, disk: disk === null ? null : digestOfDesign(disk), saved: sameDocument(text, disk) },
  }
}

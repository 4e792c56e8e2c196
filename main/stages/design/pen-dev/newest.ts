// Keeps a design that somebody else has pushed from being overwritten by what Pen.dev has had open since before. Two design
// files are never merged.

import { noteDesign, shownDesign } from '../../../agents'
import { contentOf, fileVersion, lastAuthor } from '../../../git'
import { penRunning } from './app'
import { readPenFile } from './file'
import { IN_DESIGN, PEN_FILE, PenError } from './records'
import type { Design } from './whole'

/**
 * Before others' versions are fetched: a design that was opened by hand can only be the one that the folder has had until now.
 */
export async function noteShown(checkout: string): Promise<void> {
  if (!shownDesign(checkout) && (await penRunning())) await noteDesign(checkout, 'opened')
}

/** Why what Pen.dev has in memory may not be what the folder has now. */
export async function outdatedBy(checkout: string): Promise<'import' | 'commit' | null> {
  const known = shownDesign(checkout)
  if (known?.replaced) return 'import'
  const { committed } = await fileVersion(checkout, PEN_FILE)
  return !known || !committed || committed === known.opened || committed === known.written ? null : 'commit'
}

/**
 * Before files are committed as they were saved by hand. Gives the design when it must wait: it began with an older version than
 * the one that it would take the place of.
 */
export async function designsToWait(checkout: string, files: readonly string[]): Promise<string[]> {
  if (!files.includes(PEN_FILE)) return []
  if ((await outdatedBy(checkout)) === 'commit') return [PEN_FILE]
  await noteDesign(checkout, 'kept')
  return []
}

/** `isShown`: whether Pen.dev has this design, which takes a while. Rejects with a PenError. */
export async function mustBeNewest(
  checkout: string,
  isShown: (design: Design | null) => Promise<boolean>,
): Promise<void> {
  const by = await outdatedBy(checkout)
  if (!by) {
    if (!shownDesign(checkout)) await noteDesign(checkout, 'opened')
    return
  }
  // Opened by hand, it is the new one, as long as nobody has saved: that could as well have begun with the old one.
  const { committed, here } = await fileVersion(checkout, PEN_FILE)
  const isNew = (by === 'import' || committed === here) && (await isShown(await readPenFile(checkout)))
  if (isNew) return noteDesign(checkout, 'opened')
  if (by === 'import') {
    throw new PenError('Pen.dev still shows the earlier design.pen. Quit it, then try again.', 'failed')
  }
  const author = (await lastAuthor(checkout, PEN_FILE)) ?? 'Somebody'
  const { opened, written } = shownDesign(checkout) ?? {}
  const older = written ?? opened
  // Nobody has changed it there since: an approval needn't wait for what is left open.
  const isUntouched = older && (await isShown(await contentOf(checkout, older)))
  throw new PenError(
    `${author} has changed design.pen. Save yours under another name, then open it again.`,
    isUntouched ? 'wrong_document' : 'failed',
    IN_DESIGN,
  )
}

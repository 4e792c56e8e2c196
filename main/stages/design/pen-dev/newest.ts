// Keeps Pen.dev from overwriting a design that a colleague has pushed: it may still have the earlier one open. Two designs can't be merged,
// so the user is asked to close theirs, or to save it under another name.

import { noteDesign, shownDesign } from '../../../agents'
import { contentOf, fileVersion, lastAuthor } from '../../../git'
import { penRunning } from './app'
import { readPenFile } from './file'
import { IN_DESIGN, PEN_FILE, PenError } from './records'
import type { Design } from './whole'

/**
 * Notes which version of the design Pen.dev shows. Called before colleagues' versions are fetched: until then, a design that somebody has
 * opened by hand can only be the one in the folder.
 */
export async function noteShown(checkout: string): Promise<void> {
  if (!shownDesign(checkout) && (await penRunning())) await noteDesign(checkout, 'opened')
}

/** What has changed the folder's design since Pen.dev opened it: an import, or a colleague's commit. Null: nothing that is known. */
export async function outdatedBy(checkout: string): Promise<'import' | 'commit' | null> {
  const lastShown = shownDesign(checkout)
  if (lastShown?.replaced) return 'import'
  const { committed } = await fileVersion(checkout, PEN_FILE)
  if (!lastShown || !committed) return null
  // Pen.dev shows the version that it has opened, or what was saved from there since (`written`).
  return committed === lastShown.opened || committed === lastShown.written ? null : 'commit'
}

/**
 * Called before `files` are committed as people have saved them. Gives those that have to be left out: a design that began with an older
 * version than the committed one would undo a colleague's work.
 */
export async function designsToWait(checkout: string, files: readonly string[]): Promise<string[]> {
  if (!files.includes(PEN_FILE)) return []
  if ((await outdatedBy(checkout)) === 'commit') return [PEN_FILE]
  await noteDesign(checkout, 'kept')
  return []
}

/** Rejects with a PenError unless Pen.dev shows the newest design. `isShown` compares a design with Pen.dev's, which takes a while. */
export async function requireNewest(
  checkout: string,
  isShown: (design: Design | null) => Promise<boolean>,
): Promise<void> {
  const outdatedReason = await outdatedBy(checkout)
  if (!outdatedReason) {
    if (!shownDesign(checkout)) await noteDesign(checkout, 'opened')
    return
  }

  // Somebody may have opened the new one by hand. That can only be told while the file is as it was committed: one that was saved since may
  // have begun with the old design.
  const { committed, here } = await fileVersion(checkout, PEN_FILE)
  const isFileNew = outdatedReason === 'import' || committed === here
  if (isFileNew && (await isShown(await readPenFile(checkout)))) return noteDesign(checkout, 'opened')
  if (outdatedReason === 'import') {
    throw new PenError('Pen.dev still shows the earlier design.pen. Quit it, then try again.', 'failed')
  }

  const author = (await lastAuthor(checkout, PEN_FILE)) ?? 'Somebody'
  const { opened, written } = shownDesign(checkout) ?? {}
  const olderBlob = written ?? opened
  // An old design that is only left open holds up no approval: it counts as another document.
  const isUntouched = olderBlob ? await isShown(await contentOf(checkout, olderBlob)) : false
  throw new PenError(
    `${author} has changed design.pen. Save yours under another name, then open it again.`,
    isUntouched ? 'wrong_document' : 'failed',
    IN_DESIGN,
  )
}

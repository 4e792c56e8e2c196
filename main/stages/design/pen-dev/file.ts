// The design file in the checkout. It comes from a repository: it may be a link, no document at all, or without end.

import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { noteDesign } from '../../../agents'
import { readInside, writeInside } from '../../../git'
import { penRunning } from './app'
import { digestOfDesign, newDocument, sameDocument, sameFile, withMarker } from './document'
import { type LivePen, PEN_FILE, PenError, type PenFile } from './records'

/** Far more than any design has, and less than would stop the application. */
const LARGEST = 200 * 1024 * 1024
const SAVING_MS = 500

export async function readPenFile(checkout: string): Promise<string | null> {
  const { size } = await stat(join(checkout, PEN_FILE)).catch(() => ({ size: 0 }))
  if (size > LARGEST) throw new Error(`${PEN_FILE} is too large for Plovin to read.`)
  return readInside(checkout, PEN_FILE)
}

const write = (checkout: string, text: string): Promise<void> => writeInside(checkout, PEN_FILE, text)

/** Makes sure that there is a file, and that it names the project. */
export async function ensurePenFile(file: PenFile, mayBeSaving = true): Promise<void> {
  const { checkout, projectId, uploaded } = file
  const text = await readPenFile(checkout)
  if (text !== null) {
    const marked = withMarker(text, projectId)
    // Half of it is there while Pen.dev saves it.
    if (marked === null && mayBeSaving) {
      await wait(SAVING_MS)
      return ensurePenFile(file, false)
    }
    if (marked === null) throw new Error(`${PEN_FILE} isn’t a Pen.dev document Plovin can read.`)
    if (marked !== text) await write(checkout, marked)
    return
  }
  const kept = await uploaded()
  await write(checkout, (kept !== null && withMarker(kept, projectId)) || newDocument(projectId))
}

/**
 * Puts another document in the file's place, for an import. False when the text is no document. Pen.dev may have the
 * earlier one open: work there fails then until it was closed.
 */
export async function replacePenFile({ checkout, projectId }: PenFile, text: string): Promise<boolean> {
  const marked = withMarker(text, projectId)
  if (marked === null) return false
  await write(checkout, marked)
  await noteDesign(checkout, 'replaced')
  return true
}

/**
 * What Pen.dev showed and never saved comes back when it was closed, unless the file has changed since. Answers with what
 * is to be kept as `live`.
 */
export async function restoreLive({ checkout, projectId, live }: PenFile): Promise<LivePen | null> {
  if (!live?.disk || (await penRunning())) return live
  const text = await readPenFile(checkout)
  if (text === null || digestOfDesign(text) !== live.disk || sameDocument(text, live.text)) return live
  const marked = withMarker(live.text, projectId)
  if (marked === null) return live
  await write(checkout, marked)
  return { text: marked, disk: digestOfDesign(marked), saved: true }
}

/**
 * Puts what Pen.dev showed into the file, which is what is committed then. Rejects when the file has changed since. Answers
 * with what is to be kept as `live`: its text is that of the file, to the letter.
 */
export async function writeLive({ checkout }: PenFile, live: LivePen): Promise<LivePen> {
  const text = await readPenFile(checkout)
  const isSame = text !== null && sameFile(text, live.text)
  if (!isSame && (text === null ? null : digestOfDesign(text)) !== live.disk)
    throw new PenError(
      'design.pen has changed since its screens were read. Sync them, then try again.',
      'failed',
    )
  if (!isSame) await write(checkout, live.text)
  await noteDesign(checkout, 'written')
  const kept = isSame ? text : live.text
  return { text: kept, disk: digestOfDesign(kept), saved: true }
}

// The design file in the checkout. It comes from a repository: it may be a link, no document at all, or without end.

import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as others, setTimeout as wait } from 'node:timers/promises'
import { noteDesign } from '../../../agents'
import { placeInside, readBytesInside } from '../../../git'
import { apart } from './apart'
import { penRunning } from './app'
import { newDocument } from './document'
import { type LivePen, PEN_FILE, PenError, type PenFile } from './records'
import type { Design } from './whole'

/** Far more than any design has, and less than would stop the application. */
const LARGEST = 200 * 1024 * 1024
const SAVING_MS = 500

export async function readPenFile(checkout: string): Promise<Buffer | null> {
  const { size } = await stat(join(checkout, PEN_FILE)).catch(() => ({ size: 0 }))
  if (size > LARGEST) throw new Error(`${PEN_FILE} is too large for Plovin to read.`)
  return readBytesInside(checkout, PEN_FILE)
}

const placeOf = (checkout: string): Promise<string> =>
  placeInside({ dir: checkout, display: 'the repository' }, PEN_FILE)

/** So much is done before others have their turn. */
const PIECE = 4 * 1024 * 1024

/** As it is, to the letter. */
export async function digestOfDesign(design: Design): Promise<string> {
  const bytes = typeof design === 'string' ? Buffer.from(design) : design
  const hash = createHash('sha256')
  for (let at = 0; at < bytes.byteLength; at += PIECE) {
    if (at) await others()
    hash.update(bytes.subarray(at, at + PIECE))
  }
  return hash.digest('hex')
}

/** Null: there is none, or it can't be read. */
export async function penFileDigest(checkout: string): Promise<string | null> {
  const file = await readPenFile(checkout).catch(() => null)
  return file && digestOfDesign(file)
}

/** Makes sure that there is a file, and that it names the project. */
export async function ensurePenFile(file: PenFile, mayBeSaving = true): Promise<void> {
  const { checkout, projectId, uploaded } = file
  const there = await readPenFile(checkout)
  const place = await placeOf(checkout)
  if (there !== null) {
    if (await apart('mark', there, projectId, place, true)) return
    // Half of it is there while Pen.dev saves it.
    if (!mayBeSaving) throw new Error(`${PEN_FILE} isn’t a Pen.dev document Plovin can read.`)
    await wait(SAVING_MS)
    return ensurePenFile(file, false)
  }
  const kept = await uploaded()
  if (kept !== null && (await apart('mark', kept, projectId, place, false))) return
  await apart('mark', newDocument(projectId), projectId, place, false)
}

/**
 * Puts another document in the file's place, for an import. False when it is no document. Pen.dev may have the earlier one
 * open: work there fails then until it was closed.
 */
export async function replacePenFile({ checkout, projectId }: PenFile, design: Design): Promise<boolean> {
  if (!(await apart('mark', design, projectId, await placeOf(checkout), false))) return false
  await noteDesign(checkout, 'replaced')
  return true
}

/**
 * What Pen.dev showed and never saved comes back when it was closed, unless the file has changed since. Answers with what
 * is to be kept as `live`.
 */
export async function restoreLive({ checkout, projectId, live }: PenFile): Promise<LivePen | null> {
  if (!live?.disk || (await penRunning())) return live
  const there = await readPenFile(checkout)
  return (there && (await apart('restore', live, there, projectId, await placeOf(checkout)))) ?? live
}

/**
 * Puts what Pen.dev showed into the file, which is what is committed then. Rejects when the file has changed since. Answers
 * with what is to be kept as `live`: its text is that of the file, to the letter.
 */
export async function writeLive({ checkout }: PenFile, live: LivePen): Promise<LivePen> {
  const written = await apart('write', live, await readPenFile(checkout), await placeOf(checkout))
  if (!written) {
    throw new PenError(
      'design.pen has changed since its screens were read. Sync them, then try again.',
      'failed',
    )
  }
  await noteDesign(checkout, 'written')
  return { text: live.text, ...written, saved: true }
}

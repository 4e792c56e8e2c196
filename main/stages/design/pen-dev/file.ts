// Reads and writes the design file in the checkout. Others may have pushed it, so it may be a link, no design at all, or far too large.

import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as letOthersWork, setTimeout as wait } from 'node:timers/promises'
import { noteDesign } from '../../../agents'
import { placeInside, readBytesInside } from '../../../git'
import { workOnDesign } from './apart'
import { penRunning } from './app'
import { newDocument } from './document'
import { type LivePen, PEN_FILE, PenError, type PenFile } from './records'
import type { Design } from './whole'

/** Far more than any design has, and few enough for the application to read. */
const MOST_BYTES = 200 * 1024 * 1024
/** How long Pen.dev may need to write the file. */
const SAVING_MS = 500

export async function readPenFile(checkout: string): Promise<Buffer | null> {
  const { size } = await stat(join(checkout, PEN_FILE)).catch(() => ({ size: 0 }))
  if (size > MOST_BYTES) throw new Error(`${PEN_FILE} is too large for Plovin to read.`)
  return readBytesInside(checkout, PEN_FILE)
}

const placeOf = (checkout: string): Promise<string> =>
  placeInside({ dir: checkout, display: 'the repository' }, PEN_FILE)

/** So much is digested at once. In between, the application can do other work. */
const PIECE_BYTES = 4 * 1024 * 1024

export async function digestOfDesign(design: Design): Promise<string> {
  const bytes = typeof design === 'string' ? Buffer.from(design) : design
  const hash = createHash('sha256')
  for (let start = 0; start < bytes.byteLength; start += PIECE_BYTES) {
    if (start) await letOthersWork()
    hash.update(bytes.subarray(start, start + PIECE_BYTES))
  }
  return hash.digest('hex')
}

/** Null: there is no design file, or it can't be read. */
export async function penFileDigest(checkout: string): Promise<string | null> {
  const file = await readPenFile(checkout).catch(() => null)
  return file && digestOfDesign(file)
}

/**
 * Makes sure that there is a design file, and that it names the project. A missing one is made from the uploaded design, or else it is
 * empty.
 */
export async function ensurePenFile(file: PenFile, { mayBeSaving = true } = {}): Promise<void> {
  const { checkout, projectId, uploaded } = file
  const existing = await readPenFile(checkout)
  const place = await placeOf(checkout)
  if (existing !== null) {
    if (await workOnDesign('mark', existing, { projectId, place, isInPlace: true })) return
    if (!mayBeSaving) throw new Error(`${PEN_FILE} isn’t a Pen.dev document Plovin can read.`)
    // While Pen.dev saves the file, only a part of it is there.
    await wait(SAVING_MS)
    return ensurePenFile(file, { mayBeSaving: false })
  }

  const uploadedDesign = await uploaded()
  if (uploadedDesign !== null && (await workOnDesign('mark', uploadedDesign, { projectId, place }))) return
  await workOnDesign('mark', newDocument(projectId), { projectId, place })
}

/**
 * Puts another design in the file's place, for an import. False: it is no design. Pen.dev may still have the earlier one open, and all work
 * there fails until that is closed.
 */
export async function replacePenFile({ checkout, projectId }: PenFile, design: Design): Promise<boolean> {
  const place = await placeOf(checkout)
  if (!(await workOnDesign('mark', design, { projectId, place }))) return false
  await noteDesign(checkout, 'replaced')
  return true
}

/**
 * When Pen.dev was closed before it had saved what it showed, writes that into the file, unless the file has changed since. Gives what the
 * caller has to keep as `live`.
 */
export async function restoreLive({ checkout, projectId, live }: PenFile): Promise<LivePen | null> {
  if (!live?.fileDigest || (await penRunning())) return live
  const existing = await readPenFile(checkout)
  if (!existing) return live
  const restored = await workOnDesign('restore', live, existing, {
    projectId,
    place: await placeOf(checkout),
  })
  return restored ?? live
}

/**
 * Writes what Pen.dev showed into the file, for the next commit. Rejects when the file has changed since. Gives what the caller has to keep
 * as `live`: its text is that of the file, to the letter.
 */
export async function writeLive({ checkout }: PenFile, live: LivePen): Promise<LivePen> {
  const file = await readPenFile(checkout)
  const written = await workOnDesign('write', live, file, await placeOf(checkout))
  if (!written) {
    throw new PenError(
      'design.pen has changed since its screens were read. Sync them, then try again.',
      'failed',
    )
  }
  await noteDesign(checkout, 'written')
  return { text: live.text, ...written, saved: true }
}

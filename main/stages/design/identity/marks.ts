// The marks of the directions as pictures in the checkout. They lie there from the moment that they are drawn: whatever ends
// the application then, no mark is drawn, and paid for, twice.

import { lstat, readFile, rm } from 'node:fs/promises'
import { replaceFile } from '../../../core/replace-file'
import { placeInside } from '../../../git'
import { digestOf } from '../../common/documents'
import { DIRECTION_IDS, markFile } from './document'
import type { Stage03Memory } from './memory'
import type { DirectionId } from './records'

/** Where a file of the checkout is written, or removed. No link of the repository leads out of it. */
export function placeOf({ checkout }: Stage03Memory, path: string): Promise<string> {
  if (!checkout) throw new Error('The project has no checkout here.')
  return placeInside({ dir: checkout.path, display: checkout.display }, path)
}

async function readMark(r: Stage03Memory, id: DirectionId): Promise<Uint8Array | null> {
  const place = await placeOf(r, markFile(id))
  const file = await lstat(place).catch(() => null)
  return file?.isFile() && file.size > 0 ? readFile(place) : null
}

export async function writeMark(r: Stage03Memory, id: DirectionId, png: Uint8Array): Promise<void> {
  replaceFile(await placeOf(r, markFile(id)), png)
}

export async function removeMark(r: Stage03Memory, id: DirectionId): Promise<void> {
  await rm(await placeOf(r, markFile(id)), { force: true })
}

/** Of the marks that are there already. */
export async function digestsOfMarks(
  r: Stage03Memory,
  ids: readonly DirectionId[],
): Promise<Partial<Record<DirectionId, string>>> {
  const marks = await Promise.all(ids.map(async id => [id, await readMark(r, id)] as const))
  return Object.fromEntries(marks.flatMap(([id, png]) => (png ? [[id, digestOf(png)]] : [])))
}

/** Null: there is none yet, or only the one from before. */
export async function newMark(r: Stage03Memory, id: DirectionId): Promise<Uint8Array | null> {
  const png = await readMark(r, id)
  return png && digestOf(png) !== r.progress?.oldMarks[id] ? png : null
}

export const wantedIds = (scope: DirectionId | null): readonly DirectionId[] =>
  scope ? [scope] : DIRECTION_IDS

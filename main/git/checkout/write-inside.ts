// Writes files of a checkout. Like `readInside`, it follows no path or link out of the repository.

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../common/node/replace-file'
import { placeInside } from './place-inside'
import { noteDocument, writerAfter } from './written'

/**
 * Writes the content, or deletes the file for null. `isBack` is set when an earlier content is put back: the file then
 * doesn't start to count as written by the application.
 */
export async function writeInside(
  checkout: string,
  path: string,
  content: string | Uint8Array | null,
  { isBack = false } = {},
): Promise<void> {
  const place = await placeInside({ dir: checkout, display: 'the repository' }, path)
  if (content === null) return rm(place, { recursive: true, force: true })
  const writer = isBack ? 'user' : await writerAfter(checkout, path)
  replaceFile(place, content)
  if (writer !== 'user') noteDocument(checkout, path, content, writer)
}

// Writes a file of a checkout. Like `readInside`, it follows neither a path nor a link of the repository out of it.

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../common/node/replace-file'
import { placeInside } from './place-inside'
import { noteDocument } from './written'

/** Null: there is to be no such file. */
export async function writeInside(
  checkout: string,
  path: string,
  content: string | Uint8Array | null,
): Promise<void> {
  const place = await placeInside({ dir: checkout, display: 'the repository' }, path)
  if (content === null) return rm(place, { recursive: true, force: true })
  replaceFile(place, content)
  noteDocument(checkout, path, content)
}

// Writes a file of a checkout. Like `readInside`, it follows neither a path nor a link of the repository out of it.

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../common/node/replace-file'
import { placeInside } from './place-inside'
import { isUnfinished, noteDocument } from './written'

/** Null: there is to be no such file. `isBack`: it had that before, and stays whosever it was. */
export async function writeInside(
  checkout: string,
  path: string,
  content: string | Uint8Array | null,
  { isBack = false } = {},
): Promise<void> {
  const place = await placeInside({ dir: checkout, display: 'the repository' }, path)
  if (content === null) return rm(place, { recursive: true, force: true })
  const isTheirs = isBack || (await isUnfinished(checkout, path))
  replaceFile(place, content)
  if (!isTheirs) noteDocument(checkout, path, content)
}

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../common/node/replace-file'
import { placeInside } from '../checkout/place-inside'
import { add } from '../commands/add'
import { commit } from '../commands/commit'
import type { CheckoutHandle } from '../commands/git'

/** A file of a stage with its new content. */
export interface StageFile {
  path: string
  /** Null deletes the file. */
  content: string | Uint8Array | null
}

/** Writes these files and commits them alone on the current branch. Gives the commit, or null when nothing has changed. */
export async function writeAndCommit(
  handle: CheckoutHandle,
  text: string,
  files: readonly StageFile[],
): Promise<string | null> {
  const paths = files.map(({ path }) => path)
  for (const { path, content } of files) {
    const place = await placeInside(handle, path)
    if (content === null) await rm(place, { force: true })
    else replaceFile(place, content)
  }
  const changed = (await add(handle, paths)).filter(path => paths.includes(path))
  return changed.length ? commit(handle, text, changed) : null
}

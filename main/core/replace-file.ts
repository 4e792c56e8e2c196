// Gives a small file its new content in one step: whoever reads it sees the old text or the new, never a part.

import { renameSync, rmSync, writeFileSync } from 'node:fs'

/** Throws when the folder is missing or the disk is full; the old file is still there then. */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode = 0o666,
  /** The new content is there after a power cut too. That takes a disk its time. */
  flush = false,
): void {
  const fresh = `${path}.${process.pid}.tmp`
  try {
    // In a repository, a link of this name could lead anywhere.
    rmSync(fresh, { force: true })
    writeFileSync(fresh, content, { mode, flag: 'wx', flush })
    renameSync(fresh, path)
  } catch (error) {
    rmSync(fresh, { force: true })
    throw error
  }
}

// Writes files that must outlive whatever ends the application, a power cut too.

import { closeSync, fsyncSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { moveSync } from './move.mjs'

/** What a file is called until all of it is there. When the application ends right then, it stays. */
export const nameUntilWhole = (path: string): string => `${path}.plovin-${process.pid}.tmp`

/** Such names, whichever process has given them. */
export const NOT_WHOLE = /\.plovin-\d+\.tmp$/

interface ReplaceOptions {
  /** The rights of the new file. 0o600: for the user alone. */
  mode?: number
  /** Waiting for the disk takes some milliseconds: too many for what is written all the time and may be lost. */
  flush?: boolean
}

/**
 * Gives a small file its new content in one step: whoever reads it sees the old text or the new, never a part. Throws when
 * the folder is missing or the disk is full; the old file is still there then.
 */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  { mode = 0o666, flush = true }: ReplaceOptions = {},
): void {
  const fresh = nameUntilWhole(path)
  try {
    // In a repository, a link of this name could lead anywhere.
    rmSync(fresh, { force: true })
    writeFileSync(fresh, content, { mode, flag: 'wx', flush })
    moveSync(fresh, path)
  } catch (error) {
    rmSync(fresh, { force: true })
    throw error
  }
  if (flush) flushFolder(dirname(path))
}

/**
 * Makes the names of the folder's files outlive a power cut. Windows sees to that itself and refuses the request, as some
 * network disks do.
 */
function flushFolder(folder: string): void {
  try {
    const handle = openSync(folder, 'r')
    try {
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
  } catch {
    // The file has its new content.
  }
}

const FLUSH_DELAY_MS = 1000
/** Files that are about to be flushed. What is written to them until then is flushed along. */
const pathsToFlush = new Set<string>()

/**
 * For a file that grows line by line, so that waiting for the disk each time would take too long. After a second, the disk has
 * all that was written to the file, or knows that the file was deleted.
 */
export function flushSoon(path: string): void {
  if (pathsToFlush.has(path)) return
  pathsToFlush.add(path)
  setTimeout(async () => {
    pathsToFlush.delete(path)
    await flush(path, 'r+')
    await flush(dirname(path), 'r')
  }, FLUSH_DELAY_MS).unref()
}

async function flush(path: string, flags: string): Promise<void> {
  const handle = await open(path, flags).catch(() => null)
  await handle?.sync().catch(() => {})
  await handle?.close()
}

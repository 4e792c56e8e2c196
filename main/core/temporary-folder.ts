// A folder of its own for one piece of work, that only this user can read. It is gone afterwards, whatever happened.

import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isAlive } from './process'

export async function inTemporaryFolder<T>(name: string, work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), `plovin-${name}-`))
  try {
    return await work(folder)
  } finally {
    await removeFolder(folder)
  }
}

/**
 * For work that isn't a single function: whoever asks for the folder has to remove it. The number of this process stands in
 * the folder's name, so that folders of the same kind are removed here when their process was killed.
 */
export async function temporaryFolder(name: string): Promise<string> {
  const prefix = `plovin-${name}-`
  for (const folder of await readdir(tmpdir()).catch(() => [])) {
    const ownerPid = folder.startsWith(prefix) && /^(\d+)-/.exec(folder.slice(prefix.length))?.[1]
    if (ownerPid && !isAlive(Number(ownerPid))) await removeFolder(join(tmpdir(), folder))
  }
  return mkdtemp(join(tmpdir(), `${prefix}${process.pid}-`))
}

export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 10 }).catch(() => {})

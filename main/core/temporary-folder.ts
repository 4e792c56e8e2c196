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
 * For work that isn't one function: whoever asks for the folder removes it. What a process that was killed has left under
 * the same name goes now.
 */
export async function temporaryFolder(name: string): Promise<string> {
  const beginning = `plovin-${name}-`
  for (const found of await readdir(tmpdir()).catch(() => [])) {
    const owner = found.startsWith(beginning) && /^(\d+)-/.exec(found.slice(beginning.length))?.[1]
    if (owner && !isAlive(Number(owner))) await removeFolder(join(tmpdir(), found))
  }
  return mkdtemp(join(tmpdir(), `${beginning}${process.pid}-`))
}

export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 10 }).catch(() => {})

// Has the disk hold what counts as whole from now on. After a power cut there would be empty files in it otherwise.
// Plain JavaScript: the start needs it before anything is built.

import { spawn, spawnSync } from 'node:child_process'
import { open } from 'node:fs/promises'

const LONGEST_MS = 20_000
const OPTIONS = { stdio: 'ignore', timeout: LONGEST_MS }
const AT_ONCE = 8

/** Only Linux can do it for a single disk. Windows has no such program. */
const commandFor = folder => ['sync', process.platform === 'linux' ? ['-f', folder] : [], OPTIONS]

/** All that lies in a folder, with the rest of its disk.
 * @type {(folder: string) => Promise<void>} */
export const flush = folder =>
  new Promise(resolve => {
    if (process.platform === 'win32') return resolve()
    spawn(...commandFor(folder))
      .once('error', () => resolve())
      .once('close', () => resolve())
  })

/** For what can't go on meanwhile.
 * @type {(folder: string) => void} */
export function flushSync(folder) {
  if (process.platform !== 'win32') spawnSync(...commandFor(folder))
}

/** These files alone, for what happens often. One that is gone or can't be opened is passed over.
 * @type {(paths: readonly string[]) => Promise<void>} */
export async function flushFiles(paths) {
  const left = [...paths]
  const flushNext = async () => {
    for (let path = left.pop(); path !== undefined; path = left.pop()) {
      const file = await open(path, 'r+').catch(() => null)
      await file?.datasync().catch(() => {})
      await file?.close()
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, flushNext))
}

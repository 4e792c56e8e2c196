// Keeps processes that share the user-data folder from doing the same thing at the same moment.

import { closeSync, openSync, rmSync, statSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const STALE_MS = 30_000
const POLL_MS = 200

export async function withLock<T>(file: string, work: () => Promise<T>): Promise<T> {
  let locked = take(file)
  while (locked === 'taken') {
    await wait(POLL_MS)
    locked = take(file)
  }
  try {
    return await work()
  } finally {
    if (locked === 'mine') rmSync(file, { force: true })
  }
}

/** "impossible" in a folder that can't be written to: the work is then done all the same. */
function take(file: string): 'mine' | 'taken' | 'impossible' {
  try {
    closeSync(openSync(file, 'wx'))
    return 'mine'
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return 'impossible'
  }
  // The process that made a lock this old has crashed.
  const since = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (Date.now() - since > STALE_MS) rmSync(file, { force: true })
  return 'taken'
}

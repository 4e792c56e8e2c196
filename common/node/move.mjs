// Gives a file or folder that was just written its name. Windows refuses that while a virus scanner looks at it.
// Plain JavaScript: the start needs it before anything is built.

import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

const HELD = ['EPERM', 'EACCES', 'EBUSY']
const WAITS_MS = [10, 30, 100, 300, 1000, 2000]

/** @type {(from: string, to: string) => Promise<void>} */
export async function move(from, to) {
  for (const ms of WAITS_MS) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (!HELD.includes(error.code)) throw error
      await sleep(ms)
    }
  }
  return rename(from, to)
}

/** For what can't go on meanwhile.
 * @type {(from: string, to: string) => void} */
export function moveSync(from, to) {
  for (const ms of WAITS_MS) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (!HELD.includes(error.code)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
    }
  }
  return renameSync(from, to)
}

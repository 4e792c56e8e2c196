// A git that is killed leaves its lock behind, which keeps everybody out for good.

import { readlink, rm, stat } from 'node:fs/promises'
import { isAlive, listProcesses } from '../../core/process'

/** Programs that hold a lock without being called "git" do it for moments only. */
const YOUNGEST_MS = 3000

/** A process tells its age in whole seconds. */
const TOLERANCE_MS = 2000

const GIT = /(?:^|[\\/])git(?:\.exe)?"?(?:\s(?!.*--?daemon)|$)/

/** Removes a lock that no living process can have made. False when one may still have it. */
export async function removeDeadLock(lock: string): Promise<boolean> {
  const made = (await stat(lock).catch(() => null))?.mtimeMs
  if (made === undefined) return true
  const repository = lock.replace(/[\\/]\.git[\\/].*$/, '')
  const processes = await listProcesses()
  if (Date.now() - made < YOUNGEST_MS || !processes.length) return false
  for (const { pid, startedAt, command } of processes) {
    if (!GIT.test(command) || startedAt > made + TOLERANCE_MS) continue
    // Only some systems say where it is at work, and it may have ended just now.
    const place = await readlink(`/proc/${pid}/cwd`).catch(() => null)
    if (place === null ? isAlive(pid) : `${place}/`.startsWith(`${repository}/`)) return false
  }
  await rm(lock, { force: true })
  return true
}

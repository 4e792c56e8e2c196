// Disks of other computers, and of virtual ones, give files the time of their own clock.

import { lstatSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gitDirOf } from './open'

/** In milliseconds. Smaller differences come from how finely a disk keeps times. */
const SMALLEST_DIFFERENCE = 1000

/** By how much the clock of the checkout's disk is ahead of this computer's, in milliseconds. */
export function clockAhead(checkout: string): number {
  const gitDir = gitDirOf(checkout)
  if (!gitDir) return 0
  const file = join(gitDir, `plovin-clock-${process.pid}`)
  try {
    writeFileSync(file, '')
    const difference = lstatSync(file).mtimeMs - Date.now()
    return Math.abs(difference) < SMALLEST_DIFFERENCE ? 0 : difference
  } catch {
    return 0
  } finally {
    rmSync(file, { force: true })
  }
}

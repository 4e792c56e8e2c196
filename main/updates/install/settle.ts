// What each start of the application does about an unfinished update. The new version makes itself the one in use.
// Any other version notices that the new one didn't start, and cleans up after it.

import { readFileSync, rmSync } from 'node:fs'
import { isNewerVersion } from '../versions'
import { type OwnData, restoreCopy } from './data'
import {
  readCurrentVersion,
  removeFailedVersion,
  removeOldVersions,
  writeCurrentVersion,
  writePreviousVersion,
} from './layout'
import { forgetUnfinished, readUnfinished } from './unfinished'

/** The version that runs now. */
export interface RunningVersion {
  /** The folder of its installation. Null for a checkout of the code. */
  root: string | null
  version: string
  userData: string
}

export interface BegunUpdate {
  /** The new version that didn't start, so that this one is back. Null: there is none. */
  failedVersion: string | null
  /** This version is new, and still has to show that it works. */
  isOnTrial: boolean
}

/**
 * Whether switch.mjs is just starting another version. Somebody
 * who starts the application meanwhile only has to wait. It runs
 * on Linux alone, so it can be looked for in /proc.
 */
export function isSwitching(userData: string): boolean {
  const switcher = readUnfinished(userData)?.switcher
  // A version that switch.mjs itself has started is meant to run.
  if (!switcher || switcher === process.ppid) return false
  try {
    return readFileSync(`/proc/${switcher}/cmdline`, 'utf8').includes('switch.mjs')
  } catch {
    return false
  }
}

/**
 * Cleans up after an update whose new version didn't start. Call it before anybody opens the data: whichever version
 * starts next has to restore it. If a later one did, the work of those in between would be lost.
 */
export function returnFromUpdate({ root, version, userData }: RunningVersion, data: OwnData): BegunUpdate {
  const update = readUnfinished(userData)
  // The update may belong to another installation that works on the same data.
  const isOfThisInstallation = update !== null && update.root === root
  const isOnTrial = isOfThisInstallation && update.to === version
  if (update && !isOnTrial) {
    restoreCopy(data, update.startedAt)
    forgetUnfinished(userData)
  }
  if (!isOfThisInstallation || isOnTrial) return { failedVersion: null, isOnTrial }

  // When the user went back to an older version and that didn't start, it stays: it has worked before, so this may be
  // due to a power cut or a window that was closed too soon, and it can't be downloaded again.
  if (isNewerVersion(update.to, update.from)) tryToCleanUp(() => removeFailedVersion(update.root, update.to))
  return { failedVersion: update.to, isOnTrial }
}

/** Makes a version the one in use. Call it once its window shows a screen and the data is open. */
export function keepVersion(root: string, { version, userData }: RunningVersion, { copy }: OwnData): void {
  const update = readUnfinished(userData)
  if (update) {
    if (update.from !== version) writePreviousVersion(root, update.from)
    writeCurrentVersion(root, version)
    rmSync(copy, { force: true })
    forgetUnfinished(userData)
  }
  if (readCurrentVersion(root) !== version) return
  tryToCleanUp(() => removeOldVersions(root, version))
}

/** Somebody else may own the installation. Then this fails, and everything is cleaned up when they start it. */
function tryToCleanUp(cleanUp: () => void): void {
  try {
    cleanUp()
  } catch {}
}

// What a start does about an update that has begun: the new version makes itself the one in use, or any other finds out
// that the new one didn't start.

import { readFileSync, rmSync } from 'node:fs'
import { isNewerVersion } from '../versions'
import { type OwnData, putBack } from './data'
import { readCurrent, removeFailed, removeOldVersions, writeBefore, writeCurrent } from './layout'
import { forgetUnfinished, readUnfinished } from './unfinished'

/** What runs; `root` is the folder of its installation, and null for a checkout. */
export interface Running {
  root: string | null
  version: string
  userData: string
}

export interface BegunUpdate {
  /** The version that didn't start, when this one is back for it. */
  notStarted: string | null
  /** This version is new, and still has to show that it works. */
  onTrial: boolean
}

/** Whoever starts the application again meanwhile is only impatient: the new version's window is on its way. */
export function isChanging(userData: string): boolean {
  const switcher = readUnfinished(userData)?.switcher
  // What it starts itself is meant to go on.
  if (!switcher || switcher === process.ppid) return false
  try {
    return readFileSync(`/proc/${switcher}/cmdline`, 'utf8').includes('switch.mjs')
  } catch {
    return false
  }
}

/** Before anybody opens the data. Whoever opens it next puts it back, or their work would go when somebody later does. */
export function returnFromUpdate({ root, version, userData }: Running, data: OwnData): BegunUpdate {
  const update = readUnfinished(userData)
  const isHere = update !== null && update.root === root
  const onTrial = isHere && update.to === version
  if (update && !onTrial) {
    putBack(data, update.startedAt)
    forgetUnfinished(userData)
  }
  if (!isHere || onTrial) return { notStarted: null, onTrial }
  // An older one has worked before, and no release brings it again: a window closed too soon, or a power cut, isn't its fault.
  if (isNewerVersion(update.to, update.from)) attempt(() => removeFailed(update.root, update.to))
  return { notStarted: update.to, onTrial }
}

/** Once its first screen stands, and the data is open. */
export function keepVersion(root: string, { version, userData }: Running, { copy }: OwnData): void {
  const update = readUnfinished(userData)
  if (update) {
    if (update.from !== version) writeBefore(root, update.from)
    writeCurrent(root, version)
    rmSync(copy, { force: true })
    forgetUnfinished(userData)
  }
  if (readCurrent(root) !== version) return
  attempt(() => removeOldVersions(root, version))
}

/** An installation can belong to somebody else, who cleans up when they start it. */
function attempt(cleanUp: () => void): void {
  try {
    cleanUp()
  } catch {}
}

// What an installation does about an update that has begun: the new version makes itself the one in use, or the old one
// finds out that it is back.

import { rmSync } from 'node:fs'
import { putBack } from './data'
import { forgetUnfinished, readCurrent, readUnfinished, removeOldVersions, writeCurrent } from './layout'

/** Before anybody opens `data`, the services' file. Gives the version that didn't start, when this one is back for it. */
export function returnFromUpdate(root: string, version: string, data: string): string | null {
  const update = readUnfinished(root)
  if (!update || update.to === version) return null
  putBack(update, data)
  forgetUnfinished(root)
  return update.to
}

/** Once a window works. */
export function keepVersion(root: string, version: string): void {
  const update = readUnfinished(root)
  if (update?.to === version) {
    writeCurrent(root, version)
    rmSync(update.copy, { force: true })
    forgetUnfinished(root)
  }
  if (readCurrent(root) === version) removeOldVersions(root, version)
}

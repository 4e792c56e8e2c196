// The way back for the user's data. Before a new version changes the tables it keeps a copy; if that version never shows
// a window, the old one puts the copy back, since it can't read the new tables.

import { rmSync, statSync } from 'node:fs'
import { moveSync } from '../../../common/node/move.mjs'

/** What the services of one user work on. */
export interface OwnData {
  file: string
  /** As it was before a newer version changed the tables. */
  copy: string
}

/** Nobody has worked with what is thrown away: there was no window. */
export function putBack({ file, copy }: OwnData, startedAt: string): void {
  const kept = statSync(copy, { throwIfNoEntry: false })
  if (!kept || kept.mtimeMs < Date.parse(startedAt)) return
  // What was written ahead belongs to the new tables. A kill in between is no harm: the copy is still there.
  for (const beside of [`${file}-wal`, `${file}-shm`]) rmSync(beside, { force: true })
  moveSync(copy, file)
}

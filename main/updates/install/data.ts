// Brings the user's data back after a failed update. Before a new version changes the database's tables, it keeps a
// copy. If that version never shows a window, the old one restores the copy, since it can't read the new tables.

import { rmSync, statSync } from 'node:fs'
import { moveSync } from '../../../common/node/move.mjs'

/** The database of the services that run in this application. */
export interface OwnData {
  file: string
  /** Where a newer version keeps the database as it was, before it changes the tables. */
  copy: string
}

/**
 * Replaces the database by the copy, if the update that began then has made
 * one. No work is lost: the failed version has never shown a window.
 */
export function restoreCopy({ file, copy }: OwnData, startedAt: string): void {
  const copyStats = statSync(copy, { throwIfNoEntry: false })
  if (!copyStats || copyStats.mtimeMs < Date.parse(startedAt)) return
  // SQLite's files beside the database belong to the new tables.
  // When the application is killed here, the next start goes on.
  for (const logFile of [`${file}-wal`, `${file}-shm`]) rmSync(logFile, { force: true })
  moveSync(copy, file)
}

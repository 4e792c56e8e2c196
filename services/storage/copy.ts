// Keeps the data as it was before a newer version changes its tables, so that the older one can have it back.

import { chmodSync, closeSync, fsyncSync, openSync, rmSync } from 'node:fs'
import { sql } from 'kysely'
import { moveSync } from '../../common/node/move.mjs'
import type { Database } from './records'

export const copyPath = (file: string): string => `${file}.before-update`

/** Copies the database beside itself, in place of the copy from an earlier update. */
export async function copyBeforeUpdate(database: Database, file: string): Promise<void> {
  await copyData(database, copyPath(file))
}

/**
 * Copies the database as it is at one moment, whatever is written meanwhile. The copy has its name once it is complete.
 */
export async function copyData(database: Database, copy: string): Promise<void> {
  const unfinished = `${copy}.part`
  rmSync(unfinished, { force: true })
  await sql`vacuum into ${unfinished}`.execute(database)
  chmodSync(unfinished, 0o600)
  // SQLite doesn't wait for the disk here. After a power cut, the copy may be just what is needed.
  const file = openSync(unfinished, 'r+')
  fsyncSync(file)
  closeSync(file)
  moveSync(unfinished, copy)
}

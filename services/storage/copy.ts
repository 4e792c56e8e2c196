// Keeps the data as it was before a newer version changes its tables, so that the older one can have it back.

import { chmodSync, closeSync, fsyncSync, openSync, rmSync } from 'node:fs'
import { sql } from 'kysely'
import { moveSync } from '../../common/node/move.mjs'
import type { Database } from './records'

export const copyPath = (file: string): string => `${file}.before-update`

/** Only one is kept. It has its name once it is whole. */
export async function copyBeforeUpdate(database: Database, file: string): Promise<void> {
  await copyData(database, copyPath(file))
}

/** As it is at one moment, whatever is written meanwhile. */
export async function copyData(database: Database, copy: string): Promise<void> {
  const unfinished = `${copy}.part`
  rmSync(unfinished, { force: true })
  await sql`vacuum into ${unfinished}`.execute(database)
  chmodSync(unfinished, 0o600)
  // SQLite leaves that to us here, and a power cut may be what the copy is needed after.
  const written = openSync(unfinished, 'r+')
  fsyncSync(written)
  closeSync(written)
  moveSync(unfinished, copy)
}

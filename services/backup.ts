// Backs up an installation while people work with it. Whoever merely copied its folder could get files that are
// half written.

import { existsSync } from 'node:fs'
import { chmod, copyFile, mkdir, readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import Sqlite from 'libsql'
import type { ServicesOptions } from './options'
import { copyData } from './storage/copy'
import { connectToFile } from './storage/database'

export const DATA_FILE = 'data.db'
const CONTENTS = 'contents'
const KEYS = /^(gateway-key.*|keys)\.json$/

/**
 * Backs up a team's server into a new folder. The answer is a sentence that says what was copied: whoever starts a
 * backup may not have the settings that the server was started with.
 */
export async function backUpServer(
  { folder, database }: Pick<ServicesOptions, 'folder' | 'database'>,
  into: string,
): Promise<string> {
  const source = resolve(folder)
  if (!existsSync(database ? source : join(source, DATA_FILE))) {
    throw new Error(`There is no data in ${source}. Start the backup with the settings of the server.`)
  }
  await backUp(source, into)
  return database
    ? `The keys of ${source} are in ${into}. Everything else is in the PostgreSQL database: copy that with pg_dump.`
    : `The backup of ${source} is in ${into}.`
}

/** Copies an installation's folder into a new one, `into`, which can take the place of the old folder. */
export async function backUp(folder: string, into: string): Promise<void> {
  const files = await readdir(folder)
  await mkdir(dirname(resolve(into)), { recursive: true, mode: 0o700 })
  await mkdir(into, { mode: 0o700 })

  // The database goes first, the uploads that it names after it: uploads never change.
  if (files.includes(DATA_FILE)) {
    const damage = await copyDatabase(join(folder, DATA_FILE), join(into, DATA_FILE))
    if (damage) {
      throw new Error(
        `${join(folder, DATA_FILE)} is damaged: ${damage}. What is in ${into} is no backup: keep the earlier ones.`,
      )
    }
  }

  for (const file of files.filter(file => KEYS.test(file))) await copyPrivate(folder, into, file)

  if (!files.includes(CONTENTS)) return
  await mkdir(join(into, CONTENTS), { mode: 0o700 })
  for (const file of await readdir(join(folder, CONTENTS))) {
    // An upload that isn't finished.
    if (file.endsWith('.part')) continue
    await copyPrivate(join(folder, CONTENTS), join(into, CONTENTS), file).catch(error => {
      // Somebody has removed the upload meanwhile.
      if (error.code !== 'ENOENT') throw error
    })
  }
}

/**
 * Answers what is damaged in the database, or null. A damaged one may well be copied without an error,
 * but nobody could start with the copy.
 */
async function copyDatabase(file: string, copy: string): Promise<string | null> {
  try {
    const database = connectToFile(file)
    await copyData(database, copy).finally(() => database.destroy())
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (/^SQLITE_(?:CORRUPT|NOTADB)/.test(code ?? '')) return message
    throw error
  }
  return damageOf(copy)
}

async function copyPrivate(from: string, to: string, file: string): Promise<void> {
  await copyFile(join(from, file), join(to, file))
  await chmod(join(to, file), 0o600)
}

/** Throws when the database is damaged. Work on damaged data would spoil more of it, and every backup from then on. */
export function mustBeWhole(file: string): void {
  const damage = damageOf(file)
  if (damage) {
    throw new Error(`${file} is damaged: ${damage}. Put a backup in its place, as services/README.md says.`)
  }
}

/** What SQLite finds wrong with a database file, or null when all is well. */
function damageOf(file: string): string | null {
  const database = new Sqlite(file)
  try {
    const [first] = database.prepare('pragma integrity_check(1)').all() as { integrity_check: string }[]
    const verdict = first?.integrity_check ?? 'no answer'
    return verdict === 'ok' ? null : verdict
  } catch (error) {
    return (error as Error).message
  } finally {
    database.close()
  }
}

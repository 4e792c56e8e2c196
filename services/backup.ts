// Copies an installation while people work with it: its folder alone, copied as files are, may hold half of what was just
// being written.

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

/** Says of what the backup is: whoever starts it may not have the settings that the server was started with. */
export async function backUpServer(
  { folder, database }: Pick<ServicesOptions, 'folder' | 'database'>,
  into: string,
): Promise<string> {
  const from = resolve(folder)
  if (!existsSync(database ? from : join(from, DATA_FILE))) {
    throw new Error(`There is no data in ${from}. Start the backup with the settings of the server.`)
  }
  await backUp(from, into)
  return database
    ? `The keys of ${from} are in ${into}. Everything else is in the PostgreSQL database: copy that with pg_dump.`
    : `The backup of ${from} is in ${into}.`
}

/** `into` is made by it. What is there once it returns can take the place of the folder. */
export async function backUp(folder: string, into: string): Promise<void> {
  const files = await readdir(folder)
  await mkdir(dirname(resolve(into)), { recursive: true, mode: 0o700 })
  await mkdir(into, { mode: 0o700 })
  // The data before the uploads that it names: those never change.
  if (files.includes(DATA_FILE)) {
    const damage = await copyWhole(join(folder, DATA_FILE), join(into, DATA_FILE))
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
    if (file.endsWith('.part')) continue
    await copyPrivate(join(folder, CONTENTS), join(into, CONTENTS), file).catch(error => {
      // Somebody has removed it meanwhile.
      if (error.code !== 'ENOENT') throw error
    })
  }
}

/** Answers what is damaged: some of it comes along, and nobody could start with such a copy. */
async function copyWhole(file: string, copy: string): Promise<string | null> {
  try {
    const data = connectToFile(file)
    await copyData(data, copy).finally(() => data.destroy())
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

/** Work on damaged data would spoil more of it, and every backup from then on. */
export function mustBeWhole(file: string): void {
  const damage = damageOf(file)
  if (damage) {
    throw new Error(`${file} is damaged: ${damage}. Put a backup in its place, as services/README.md says.`)
  }
}

function damageOf(file: string): string | null {
  const database = new Sqlite(file)
  try {
    const [first] = database.prepare('pragma integrity_check(1)').all() as { integrity_check: string }[]
    const found = first?.integrity_check ?? 'no answer'
    return found === 'ok' ? null : found
  } catch (error) {
    return (error as Error).message
  } finally {
    database.close()
  }
}

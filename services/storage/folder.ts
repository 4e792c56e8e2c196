// The folder of an installation, for one server and one user of this computer.

import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'libsql'

/**
 * Makes a file that only its owner can read, unless it is there. Call it before a database opens the file: those that
 * SQLite adds beside it get the same rights.
 */
export function privateFile(file: string): string {
  closeSync(openSync(file, 'a', 0o600))
  return file
}

/**
 * Keeps the folder for this process, and throws when another one has it: two servers would overwrite each other's
 * files. The lock is gone when the process ends, however it ends.
 */
export function lockFolder(folder: string): { release(): void } {
  const lock = new Sqlite(privateFile(join(folder, 'lock.db')))
  try {
    lock.exec('begin exclusive')
  } catch (error) {
    lock.close()
    if (!/^SQLITE_BUSY/.test((error as { code?: string }).code ?? '')) throw error
    throw new Error(`${folder} is in use by another Plovin Arbenza. Close it first.`)
  }
  return { release: () => lock.close() }
}

// The folder of an installation, for one server and one user of this computer.

import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'libsql'

/** There before a database opens it, and for nobody else to read: the files beside it get the same rights. */
export function privateFile(file: string): string {
  closeSync(openSync(file, 'a', 0o600))
  return file
}

/**
 * Two servers would overwrite each other's files. The lock belongs to the process, so that nothing is left behind
 * when it ends, however it ends.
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

// One server a folder: two would overwrite each other's files. The lock belongs to the process, so that nothing is
// left behind when it ends, however it ends.

import { join } from 'node:path'
import Sqlite from 'libsql'

export function lockFolder(folder: string): { release(): void } {
  const lock = new Sqlite(join(folder, 'lock.db'))
  try {
    lock.exec('begin exclusive')
  } catch (error) {
    lock.close()
    if (!/^SQLITE_BUSY/.test((error as { code?: string }).code ?? '')) throw error
    throw new Error(`${folder} is in use by another Plovin Arbenza. Close it first.`)
  }
  return { release: () => lock.close() }
}

// Small JSON files of the user-data folder, each one object. Reading and writing never waits, so two changes can't undo
// each other.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from './replace-file'
import { shell } from './shell'

export function settingsFile<T extends object>(name: string) {
  const path = () => join(shell().app.path('userData'), name)
  /** Empty when there is none, or a damaged one. */
  const read = (): Partial<T> => {
    try {
      const content = JSON.parse(readFileSync(path(), 'utf8'))
      return content && typeof content === 'object' && !Array.isArray(content) ? content : {}
    } catch {
      return {}
    }
  }
  return {
    read,
    /** The other keys stay. */
    change: (changes: Partial<T>): void =>
      replaceFile(path(), JSON.stringify({ ...read(), ...changes }, null, 2), 0o600),
    remove: (): void => rmSync(path(), { force: true }),
  }
}

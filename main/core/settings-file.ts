// Small JSON files of the user-data folder, each one object. Reading and writing never waits, so two changes can't undo
// each other. Names may hold folders, as in "stage08/prj_1.index.json".

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { isObject } from '../../common/texts'
import { shell } from './shell'

export function settingsFile<T extends object>(name: string) {
  const path = () => join(shell().app.path('userData'), name)
  /** Empty when there is none, or a damaged one. */
  const read = (): Partial<T> => {
    try {
      const content: unknown = JSON.parse(readFileSync(path(), 'utf8'))
      return isObject(content) ? (content as Partial<T>) : {}
    } catch {
      return {}
    }
  }
  /** Instead of all that was there. Throws when it can't be written. */
  const write = (content: T | Partial<T>): void => {
    mkdirSync(dirname(path()), { recursive: true })
    replaceFile(path(), JSON.stringify(content, null, 2), 0o600)
  }
  return {
    path,
    read,
    write,
    /** The other keys stay. */
    change: (changes: Partial<T>): void => write({ ...read(), ...changes }),
    remove: (): void => rmSync(path(), { force: true }),
  }
}

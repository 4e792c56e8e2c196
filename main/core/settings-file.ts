// Small JSON files of the user-data folder. Reading and writing never waits, so two changes can't undo each other. Names may
// hold folders, as in "stage08/prj_1.index.json".

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { isObject } from '../../common/texts'
import { shell } from './shell'

const pathOf = (name: string) => join(shell().app.path('userData'), name)

/** Null when there is no file, and when it is damaged. */
function readJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return null
  }
}

function writeJson(path: string, content: unknown): void {
  mkdirSync(dirname(path), { recursive: true })
  replaceFile(path, `${JSON.stringify(content, null, 2)}\n`, { mode: 0o600 })
}

/** A settings file whose JSON is one object. */
export function settingsFile<T extends object>(name: string) {
  const path = () => pathOf(name)
  /** Empty when there is no file, and when it is damaged. */
  const read = (): Partial<T> => {
    const content = readJson(path())
    return isObject(content) ? (content as Partial<T>) : {}
  }
  /** Replaces the whole content. Throws when the file can't be written. */
  const write = (content: T | Partial<T>): void => writeJson(path(), content)
  return {
    path,
    read,
    write,
    /** Writes some keys, and leaves the others as they are. */
    change: (changes: Partial<T>): void => write({ ...read(), ...changes }),
    remove: (): void => rmSync(path(), { force: true }),
  }
}

/**
 * A setting in a file of its own that is also held in memory. When it can't be written, the new value counts all the same until
 * the application ends. `clean` makes a valid value of whatever the file has, also of null when there is none.
 */
export function heldSetting<T>(name: string, clean: (content: unknown) => T) {
  let current: { path: string; value: T } | null = null
  return {
    get(): T {
      const path = pathOf(name)
      if (current?.path !== path) current = { path, value: clean(readJson(path)) }
      return current.value
    },
    set(value: T): T {
      const path = pathOf(name)
      current = { path, value }
      try {
        writeJson(path, value)
      } catch (error) {
        console.warn(`[plovin] ${name} can’t be written:`, error)
      }
      return value
    },
  }
}

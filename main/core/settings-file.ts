// Small JSON files of the user-data folder. Reading and writing never waits, so two changes can't undo each other. Names may
// hold folders, as in "stage08/prj_1.index.json".

import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../common/node/replace-file'
import { isObject } from '../../common/texts'
import { shell } from './shell'

const pathOf = (name: string) => join(shell().app.path('userData'), name)

/** Null when there is none, or a damaged one. */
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
  /** Empty when there is nothing that can be read. */
  const read = (): Partial<T> => {
    const content = readJson(path())
    return isObject(content) ? (content as Partial<T>) : {}
  }
  /** Instead of all that was there. Throws when it can't be written. */
  const write = (content: T | Partial<T>): void => writeJson(path(), content)
  return {
    path,
    read,
    write,
    /** The other keys stay. */
    change: (changes: Partial<T>): void => write({ ...read(), ...changes }),
    remove: (): void => rmSync(path(), { force: true }),
  }
}

/**
 * One that is held in memory once it was read: what can't be written is still true until the application ends. `clean` makes
 * something valid of whatever the file holds, also of nothing.
 */
export function heldSetting<T>(name: string, clean: (content: unknown) => T) {
  let held: { path: string; value: T } | null = null
  return {
    get(): T {
      const path = pathOf(name)
      if (held?.path !== path) held = { path, value: clean(readJson(path)) }
      return held.value
    },
    set(value: T): T {
      const path = pathOf(name)
      held = { path, value }
      try {
        writeJson(path, value)
      } catch (error) {
        console.warn(`[plovin] ${name} can’t be written:`, error)
      }
      return value
    },
  }
}

// A value that is kept in a file of the user-data folder, and in memory once it was read. What can't be written is still true
// until the application ends.

import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { shell } from '../../core/shell'

/** `clean` makes something valid of whatever the file holds, also of nothing. */
export function kept<T>(name: string, clean: (content: unknown) => T) {
  let held: { path: string; value: T } | null = null
  const pathNow = () => join(shell().app.path('userData'), name)
  return {
    get(): T {
      const path = pathNow()
      if (held?.path !== path) held = { path, value: clean(read(path)) }
      return held.value
    },
    set(value: T): T {
      const path = pathNow()
      held = { path, value }
      try {
        mkdirSync(dirname(path), { recursive: true })
        replaceFile(path, `${JSON.stringify(value, null, 2)}\n`, 0o600)
      } catch (error) {
        console.warn(`[plovin] ${name} can’t be written:`, error)
      }
      return value
    },
  }
}

function read(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return null
  }
}

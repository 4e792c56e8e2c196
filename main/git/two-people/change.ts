// What people and agents change in a round. Each change is a line of its own, which is found again whatever rebases, squashes and
// amended commits have made of it.

import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'

export interface Change {
  /** "change 12" */
  line: string
  /** A file of its own, or a list to which others add lines as well: then they get into conflicts. */
  file: string
}

export function writeChange(folder: string, { line, file }: Change): void {
  const place = join(folder, file)
  mkdirSync(dirname(place), { recursive: true })
  appendFileSync(place, `${line}\n`)
}

/** "change 12 in src/list.txt" */
export const nameOf = ({ line, file }: Change): string => `${line} in ${file}`

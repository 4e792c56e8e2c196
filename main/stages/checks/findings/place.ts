// Finds the file that a program's error speaks of, where a check only has the program's output.

import { readInside } from '../../../git'
import type { Found } from '../../common/records'
import { rootRemoverFor } from './source'

/** What Node.js prints above the line that has thrown: "src/ship.js:12" */
const THROWN = /^(?<file>\S+\.\w+):(?<line>\d+)$/gm

/** In the order in which they are believed. The last is a linter's heading for a file. */
const PLACES = [
  // "src/pay.ts(3,7): error TS2322" and "src/pay.ts:3:7: error"
  /^(?<file>[^\s:(]+\.\w+)[:(](?<line>\d+)[:,]\d+/gm,
  // Python: File "src/pay.py", line 3
  /^ *File "(?<file>[^"]+)", line (?<line>\d+)/gm,
  // Jest: "Got error running globalTeardown - test/down.js, reason: No"
  /\brunning \w+ - (?<file>\S+\.\w+), reason: /g,
  // Vite: "failed to load config from vite.config.js"
  /\bfailed to load config from (?<file>\S+\.\w+)$/gm,
  // AVA has the place of a failed test on a line of its own.
  /^\s+(?<file>\S+\.\w+):(?<line>\d+)$/gm,
  // A line of a stack trace
  /^\s+at .*?(?<file>[^\s:(]+\.\w+):(?<line>\d+):\d+\)?$/gm,
  /^(?<file>\S+\.\w+)$/gm,
]

/** Null: the output names no file of the product. `root` is the folder of the product or of its package. */
export async function placeIn(output: string, root: string): Promise<Pick<Found, 'file' | 'line'> | null> {
  const withoutRoot = await rootRemoverFor(root)
  const text = withoutRoot(output.replaceAll('file://', ''))
  // Whatever has thrown last has ended the program.
  const thrown = [...text.matchAll(THROWN)].reverse()
  for (const { groups } of [...thrown, ...PLACES.flatMap(place => [...text.matchAll(place)])]) {
    const { file = '', line } = groups ?? {}
    const path = file.replace(/^\.\//, '')
    const isOwn = !/^(?:\/|[A-Za-z]:|\.\.)|(?:^|\/)node_modules\//.test(path)
    const isThere = isOwn && (await readInside(root, path).catch(() => null)) !== null
    if (isThere) return { file: path, line: line ? Number(line) : null }
  }
  return null
}

// Finds out which files have been written lately.

import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { Tree } from '../../git'

/** By so much the time of a file may lie behind: the system reads the clock for it only every few milliseconds. */
const LATE_MS = 20

/** Those of the files that somebody has written into since `sinceMs`. */
export const writtenSince = (
  { path }: Pick<Tree, 'path'>,
  files: readonly string[],
  sinceMs: number,
): string[] =>
  files.filter(
    file => (statSync(join(path, file), { throwIfNoEntry: false })?.mtimeMs ?? 0) >= sinceMs - LATE_MS,
  )

import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { Tree } from '../../git'

/** The system dates files by a clock that is read only now and then: one written at once would seem older than that moment. */
const LATE_MS = 20

/** Which of these files somebody has written into since then. */
export const writtenSince = (
  { path }: Pick<Tree, 'path'>,
  files: readonly string[],
  sinceMs: number,
): string[] =>
  files.filter(
    file => (statSync(join(path, file), { throwIfNoEntry: false })?.mtimeMs ?? 0) >= sinceMs - LATE_MS,
  )

import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { Tree } from '../../git'

/** Which of these files somebody has written into since then. */
export const writtenSince = (
  { path }: Pick<Tree, 'path'>,
  files: readonly string[],
  sinceMs: number,
): string[] =>
  files.filter(file => (statSync(join(path, file), { throwIfNoEntry: false })?.mtimeMs ?? 0) >= sinceMs)

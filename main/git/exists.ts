import { lstat } from 'node:fs/promises'
import { join } from 'node:path'

/** Whether a file, a folder or a link has this path. A link counts even when its target is missing. */
export const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  )

/** Of these paths, relative to a folder, those that exist there. */
export async function existingPaths(folder: string, paths: readonly string[]): Promise<string[]> {
  const results = await Promise.all(paths.map(path => exists(join(folder, path))))
  return paths.filter((_, index) => results[index])
}

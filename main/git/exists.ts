import { lstat } from 'node:fs/promises'
import { join } from 'node:path'

/** Whether something is there, be it a broken link. */
export const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  )

/** Those of the paths below a folder that are there. */
export async function existingPaths(folder: string, paths: readonly string[]): Promise<string[]> {
  const arePresent = await Promise.all(paths.map(path => exists(join(folder, path))))
  return paths.filter((_, at) => arePresent[at])
}

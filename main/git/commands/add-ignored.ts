import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path/posix'
import { type CheckoutHandle, gitOrThrow, WORK_TREE_TIMEOUT_MS } from './git'

/**
 * Stages whatever is where these files are about to be written: git doesn't mind what it ignores, and that may be the only one of
 * its kind. An ".env", say, that somebody has just taken out of the repository. Gives what it has staged.
 */
export async function addIgnored(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const takenPaths = await takenPlaces(handle.dir, paths)
  if (!takenPaths.size) return []
  const untracked = (
    await gitOrThrow(handle, ['ls-files', '--others', '-z'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  ).split('\0')
  const inTheWay = untracked.filter(
    path => path && !path.endsWith('/') && selfAndParents(path).some(at => takenPaths.has(at)),
  )
  if (!inTheWay.length) return []
  // "git add" compares each path with each file: for a "node_modules" that takes minutes.
  await gitOrThrow(handle, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], {
    input: inTheWay.join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  return inTheWay
}

/** By the file itself, by a folder, or by a file or a link that is there in place of the file's folder. */
async function takenPlaces(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const files = new Set(paths)
  const places = [...new Set(paths.flatMap(selfAndParents))]
  const stats = await Promise.all(places.map(place => lstat(join(dir, place)).catch(() => null)))
  return new Set(places.filter((place, at) => stats[at] && (files.has(place) || !stats[at].isDirectory())))
}

/** "a/b.ts", "a" */
export function selfAndParents(path: string): string[] {
  const above = dirname(path)
  return above === '.' ? [path] : [path, ...selfAndParents(above)]
}

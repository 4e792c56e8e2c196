import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path/posix'
import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'

/**
 * Stages the untracked files in the places where git is about to write these paths, and gives what it has staged. Git
 * overwrites files that it ignores, and one may be the only copy: an ".env", say, that was just taken out of the repository.
 */
export async function addIgnored(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const takenPaths = await takenPlaces(handle.dir, paths)
  if (!takenPaths.size) return []
  const list = await must(handle, ['ls-files', '--others', '-z'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  const untracked = list.split('\0')
  // Another repository in this folder is listed as "name/". Its files can't be staged here.
  const inTheWay = untracked.filter(
    path => path && !path.endsWith('/') && selfAndParents(path).some(place => takenPaths.has(place)),
  )
  if (!inTheWay.length) return []

  // "git add" compares each path with each file: for a "node_modules" that takes minutes.
  await must(handle, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], {
    input: inTheWay.join('\0'),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
  return inTheWay
}

/** The places that something else has: a file or folder with the path itself, or a file or link where a folder has to be. */
async function takenPlaces(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const files = new Set(paths)
  const places = [...new Set(paths.flatMap(selfAndParents))]
  const stats = await Promise.all(places.map(place => lstat(join(dir, place)).catch(() => null)))
  return new Set(
    places.filter((place, index) => stats[index] && (files.has(place) || !stats[index].isDirectory())),
  )
}

/** A path and the folders above it: "a/b.ts" gives "a/b.ts" and "a". */
export function selfAndParents(path: string): string[] {
  const above = dirname(path)
  return above === '.' ? [path] : [path, ...selfAndParents(above)]
}

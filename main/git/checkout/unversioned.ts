// Copies files with keys and files that git ignores before an agent or a test runs in the folder, and brings back what
// it has deleted. Neither a commit nor a stash has them, so the folder's may be the only copy.

import { constants, copyFile, cp, lstat, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isSecret } from '../commands/add'
import { type CheckoutHandle, must } from '../commands/git'
import { IN_GENERATED_FOLDER } from '../commands/masses'
import { exists } from '../exists'
import { filesBelow, placeNextTo, versionsNextTo } from './out-of-the-way'
import { placeInside } from './place-inside'

/**
 * Limits for what is copied, since that happens before each turn of an agent: the largest file, the most files of a
 * folder, and the sum of all, in bytes. The smallest files are copied first. Files with keys are always copied.
 */
const LARGEST_FILE = 16 * 2 ** 20
const MOST_FILES = 1000
const MOST_BYTES = 64 * 2 ** 20

/**
 * Files that programs make anew. Bringing an old one back may do harm: a server that finds its ".pid" doesn't start, and a
 * compiled test would run for code that is gone.
 */
const TEMPORARY =
  /(?:^|\/)(?:\.git|\.vask|te?mp|logs?|[\w.-]*cache|test-results|[\w-]+-report)\/|(?:\.(?:log|pid|lock|te?mp|tsbuildinfo|[cm]?[jt]sx?|map|py[co]?|class|java|kt|cs|go|rs|dart|o)|cache|-shm)$/i

/** Files in which a database keeps its latest changes. Next to a newer version of the database, they would damage it. */
const BESIDE_DATABASE = /^(.+)-(?:wal|journal)$/

const copiesFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'unversioned')

/** Copies the files into git's own folder. */
export async function copyUnversioned(handle: CheckoutHandle): Promise<void> {
  const listUntracked = async (...options: string[]) =>
    (await must(handle, ['ls-files', '--others', '--exclude-standard', '-z', ...options])).split('\0')
  // A folder that is ignored as a whole comes as one entry, which ends with "/".
  const ignored = (await listUntracked('--ignored', '--directory')).filter(Boolean)
  const keyFiles = [...(await listUntracked()), ...ignored].filter(isSecret)
  const otherPlaces = ignored.filter(
    path => !isSecret(path) && !IN_GENERATED_FOLDER.test(path) && !TEMPORARY.test(path),
  )

  await rm(copiesFolder(handle), { recursive: true, force: true })
  const copy = (path: string) =>
    cp(join(handle.dir, path), join(copiesFolder(handle), path), {
      preserveTimestamps: true,
      mode: constants.COPYFILE_FICLONE,
    })
  for (const { path } of await sizesOf(handle, keyFiles)) await copy(path)

  const files = (await Promise.all(otherPlaces.map(path => filesAt(handle, path)))).flat()
  let sum = 0
  for (const { path, size } of await sizesOf(handle, files)) {
    sum += size
    if (size > LARGEST_FILE || sum > MOST_BYTES) return
    // Half a copy is worse than none.
    await copy(path).catch(() => rm(join(copiesFolder(handle), path), { force: true }))
  }
}

/** The files of a folder, but for generated and temporary ones. None when there are too many. */
async function filesAt({ dir }: CheckoutHandle, path: string): Promise<string[]> {
  if (!path.endsWith('/')) return [path]
  const folders: string[] = [path]
  const files: string[] = []
  for (const folder of folders) {
    for (const entry of await readdir(join(dir, folder), { withFileTypes: true }).catch(() => [])) {
      const place = folder + entry.name + (entry.isDirectory() ? '/' : '')
      if (IN_GENERATED_FOLDER.test(place) || TEMPORARY.test(place)) continue
      if (entry.isDirectory()) folders.push(place)
      else files.push(place)
    }
    if (folders.length + files.length > MOST_FILES) return []
  }
  return files
}

/** Path and size of those that are files, the smallest first. */
async function sizesOf({ dir }: CheckoutHandle, paths: readonly string[]) {
  const stats = await Promise.all(
    paths.map(async path => ({ path, stat: await lstat(join(dir, path)).catch(() => null) })),
  )
  return stats
    .flatMap(({ path, stat }) => (stat?.isFile() ? { path, size: stat.size } : []))
    .toSorted((one, other) => one.size - other.size)
}

/**
 * Brings deleted files back. A file with keys that has lost a line gets its earlier version beside it. Changes to other
 * files are left: programs write these.
 */
export async function bringBackUnversioned(handle: CheckoutHandle): Promise<void> {
  const restoredPaths = new Set<string>()
  for (const path of (await filesBelow(copiesFolder(handle))).toSorted()) {
    const copy = join(copiesFolder(handle), path)
    const [, database] = BESIDE_DATABASE.exec(path) ?? []
    if (database && !restoredPaths.has(database)) continue
    if (await putBack(handle, copy, path)) restoredPaths.add(path)
    else if (!(await isKept(handle, copy, path))) await placeNextTo(handle, copy, path)
  }
  await rm(copiesFolder(handle), { recursive: true, force: true })
}

/** Copies a file back. False when there is one: it is never overwritten, since somebody may be saving it in this moment. */
const putBack = (handle: CheckoutHandle, copy: string, path: string): Promise<boolean> =>
  placeInside(handle, path)
    .then(place => copyFile(copy, place, constants.COPYFILE_EXCL))
    .then(
      () => true,
      () => false,
    )

/**
 * Whether nothing of the copy is missing: a file with keys has all its lines, or one beside it does. Any other file
 * only has to exist.
 */
async function isKept(handle: CheckoutHandle, copy: string, path: string): Promise<boolean> {
  if (!isSecret(path)) return exists(join(handle.dir, path))
  const currentText = await readFile(join(handle.dir, path), 'utf8').catch(() => '')
  const texts = [currentText, ...(await versionsNextTo(handle, path))]
  const lines = new Set(texts.flatMap(text => text.split(/\r?\n/)).map(line => line.trim()))
  return (await readFile(copy, 'utf8')).split(/\r?\n/).every(line => lines.has(line.trim()))
}

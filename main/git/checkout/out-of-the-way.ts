// Moves unfinished files aside while branches are switched. They wait inside git's own folder, so that neither a full
// disk nor a crash can lose them: what a killed process has left there comes back with the next job.

import { cp, lstat, lutimes, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { move as rename } from '../../../common/node/move.mjs'
import { selfAndParents } from '../commands/add-ignored'
import { type ChangedFile, changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { asInput, PATHS_FROM_INPUT } from '../commands/pathspec'
import { someOf } from '../commands/some-of'
import { removeEmpty, writeMissing } from '../commands/write-missing'
import { exists } from '../exists'
import { placeInside } from './place-inside'

const asideFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'aside')

/** Moves these files aside and puts their committed versions in their place. Gives the function that undoes it. */
export async function moveOutOfTheWay(
  handle: CheckoutHandle,
  files: ChangedFile[],
): Promise<() => Promise<void>> {
  const waitingFolder = asideFolder(handle)
  /** Files that the user has deleted. */
  const deletedPaths: string[] = []
  const unlinked = new Set(
    await withoutLinked(
      handle,
      files.map(file => file.path),
    ),
  )
  // A path that ends with "/" is a repository within the repository, and stays where it is.
  const ownFiles = files.filter(({ path }) => unlinked.has(path) && !path.endsWith('/'))

  const putBack = async () => {
    const paths = ownFiles.map(file => file.path)
    // What somebody has saved there meanwhile is newer, and stays. Where git can't tell, all of it stays.
    const changed = paths.length ? await changedFiles(handle, paths).catch(() => ownFiles) : []
    const savedSince = new Set(changed.map(file => file.path))
    // Deletions come first: somebody may have renamed "Readme.md" to "README.md", and many a disk takes the two for one
    // file.
    for (const path of await withoutLinked(handle, deletedPaths)) {
      if (!savedSince.has(path)) await rm(join(handle.dir, path), { force: true }).catch(() => {})
    }
    await bringBack(handle, savedSince)
  }

  try {
    // In this order, what has taken the place of a folder goes before the files in it. It may be a link to files elsewhere.
    for (const path of ownFiles.map(file => file.path).toSorted()) {
      // A folder in the place of a file has no fingerprint: its files are moved one by one.
      if (await fingerprintOf(join(handle.dir, path))) {
        await move(join(handle.dir, path), join(waitingFolder, path))
      } else {
        deletedPaths.push(path)
      }
    }
    await restoreCommitted(
      handle,
      ownFiles.filter(file => !file.untracked).map(file => file.path),
    )
  } catch (error) {
    await putBack()
    throw new GitError(`Couldn’t set the stage’s files aside: ${messageOf(error)}`)
  }
  return putBack
}

async function restoreCommitted(handle: CheckoutHandle, paths: string[]): Promise<void> {
  if (!paths.length) return
  const options = { input: asInput(paths), timeoutMs: WORK_TREE_TIMEOUT_MS }
  await must(handle, ['restore', '--source=HEAD', '--staged', ...PATHS_FROM_INPUT], options)
  await writeMissing(handle, paths)
}

/**
 * Moves all waiting files to their places, over the branch's committed versions. A file in `changed` stays as it is in
 * the folder, and the waiting one gets a name beside it.
 */
async function bringBack(handle: CheckoutHandle, changed: ReadonlySet<string>): Promise<void> {
  const waitingFolder = asideFolder(handle)
  const stuck: string[] = []
  for (const path of await filesBelow(waitingFolder)) {
    const isTaken = changed.has(path) && (await exists(join(handle.dir, path)))
    const isBack = !isTaken && (await moveInside(handle, join(waitingFolder, path), path))
    if (!isBack && !(await placeNextTo(handle, join(waitingFolder, path), path))) stuck.push(path)
  }
  if (stuck.length) {
    throw new GitError(
      `${someOf(stuck)} can’t be put back into ${handle.display}. It waits in ${waitingFolder}.`,
    )
  }
  await rm(waitingFolder, { recursive: true, force: true })
}

/** Moves a file to a path in the checkout. False when that isn't possible. */
const moveInside = (handle: CheckoutHandle, from: string, path: string): Promise<boolean> =>
  placeInside(handle, path)
    .then(async place => {
      await removeEmpty(place)
      await move(from, place)
    })
    .then(
      () => true,
      () => false,
    )

/**
 * Moves a file next to `path`, as "a.ts.recovered". Where its folder is a file now, it gets another folder:
 * "docs.recovered/a.md". False when neither is possible.
 */
export async function placeNextTo(handle: CheckoutHandle, from: string, path: string): Promise<boolean> {
  for (let number = 1; ; number++) {
    let isTaken = false
    // A file at the top has no folder to rename: its second place is `path` itself, whatever the number.
    for (const place of [path + recoveredMark(number), path.replace('/', `${recoveredMark(number)}/`)]) {
      if (await exists(join(handle.dir, place))) isTaken ||= place !== path
      else if (await moveInside(handle, from, place)) return true
    }
    // No file is in the way, so the next number would fail for the same reason.
    if (!isTaken) return false
  }
}

/** ".recovered", then ".recovered-2" and so on. */
const recoveredMark = (number: number) => (number > 1 ? `.recovered-${number}` : '.recovered')

/** The texts of the files that `placeNextTo` has put beside this one. */
export async function versionsNextTo({ dir }: CheckoutHandle, path: string): Promise<string[]> {
  const versions: string[] = []
  for (let number = 1; ; number++) {
    const version = await readFile(join(dir, path + recoveredMark(number)), 'utf8').catch(() => null)
    if (version === null) return versions
    versions.push(version)
  }
}

/**
 * Leaves out paths in a folder that is a link, unless that link is among the paths: its files are elsewhere, and not
 * the checkout's.
 */
export async function withoutLinked(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const allPaths = new Set(paths)
  const links = new Set<string>()
  const folders = new Set(paths.flatMap(path => selfAndParents(path).slice(1)))
  const noteLink = async (folder: string) => {
    const stats = await lstat(join(handle.dir, folder)).catch(() => null)
    if (stats?.isSymbolicLink()) links.add(folder)
  }
  await Promise.all([...folders].map(noteLink))
  return paths.filter(path => {
    const topmostLink = selfAndParents(path)
      .slice(1)
      .findLast(folder => links.has(folder))
    return !topmostLink || allPaths.has(topmostLink)
  })
}

/** Time and size of these files, by which a later look tells whether somebody has saved them since. */
export async function fingerprintsOf(
  handle: CheckoutHandle,
  paths: readonly string[],
): Promise<Fingerprints> {
  const fingerprints = await Promise.all(paths.map(path => fingerprintOf(join(handle.dir, path))))
  return new Map(paths.map((path, index) => [path, fingerprints[index]]))
}

type Fingerprints = ReadonlyMap<string, string | undefined>

/** Undefined for a folder, and where nothing is. */
async function fingerprintOf(place: string): Promise<string | undefined> {
  const stats = await lstat(place).catch(() => null)
  return stats && !stats.isDirectory() ? `${stats.mtime.getTime()} ${stats.size}` : undefined
}

/**
 * Deletes files, but for those that somebody has saved since the fingerprints were taken, and gives the latter. Each file is
 * moved aside before it is compared, since nobody can save it there in that moment.
 */
export async function deleteUnchanged(
  handle: CheckoutHandle,
  paths: readonly string[],
  fingerprints: Fingerprints,
): Promise<string[]> {
  const newer = new Set<string>()
  const deleteOne = async (path: string) => {
    const place = join(handle.dir, path)
    const placeAside = join(asideFolder(handle), path)
    if (!(await fingerprintOf(place))) return
    // Somebody may delete it in this moment.
    await move(place, placeAside).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
    })
    if ((await fingerprintOf(placeAside)) === fingerprints.get(path)) await rm(placeAside, { force: true })
    else newer.add(path)
  }

  // What has taken the place of a folder goes first: it may be a link, through which files elsewhere would be deleted.
  const folders = new Set(paths.flatMap(path => selfAndParents(path).slice(1)))
  for (const path of paths.filter(path => folders.has(path)).toSorted()) await deleteOne(path)
  // Many at once: one by one, the files of a "node_modules" would take minutes.
  const otherPaths = paths.filter(path => !folders.has(path))
  for (let start = 0; start < otherPaths.length; start += FILES_AT_ONCE) {
    await Promise.all(otherPaths.slice(start, start + FILES_AT_ONCE).map(deleteOne))
  }

  await bringBack(handle, newer)
  return [...newer]
}

const FILES_AT_ONCE = 100

/**
 * Brings back what a killed process has left aside. Files that were changed since stay, and get the older version
 * beside them.
 */
export async function recoverFiles(handle: CheckoutHandle): Promise<void> {
  const files = await filesBelow(asideFolder(handle))
  if (!files.length) return
  const changed = await changedFiles(handle, files)
  await bringBack(handle, new Set(changed.map(file => file.path))).catch(() => {})
}

/** All files below a folder, by their paths from there. */
export async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries
    .filter(entry => !entry.isDirectory())
    .map(entry => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
}

async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true })
  try {
    await rename(from, to)
  } catch (error) {
    // The repository's folder may be on another disk than the work tree.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    const { atime, mtime } = await lstat(from)
    await cp(from, to, { verbatimSymlinks: true })
    // The copy keeps the times of the file, or of the link itself: fingerprints are compared by them.
    await lutimes(to, atime, mtime)
    await rm(from)
  }
}

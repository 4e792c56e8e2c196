// Keeps unfinished files out of the way while branches are switched. They wait inside the repository's own folder, so
// that neither a full disk nor a crash can lose them: what a stopped process left there comes back with the next job.

import { cp, lstat, lutimes, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'
import { move as rename } from '../../../common/node/move.mjs'
import { selfAndParents } from '../commands/add-ignored'
import { type ChangedFile, changedFiles } from '../commands/changed-files'
import { type CheckoutHandle, gitOrThrow, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { asInput, PATHS_FROM_INPUT } from '../commands/pathspec'
import { someOf } from '../commands/some-of'
import { removeEmpty, writeMissing } from '../commands/write-missing'
import { exists } from '../exists'
import { placeInside } from './place-inside'

const asideFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'aside')

/** Leaves the committed state of these files behind, and gives the step that puts them back as they were. */
export async function moveOutOfTheWay(handle: CheckoutHandle, files: ChangedFile[]) {
  const room = asideFolder(handle)
  const gone: string[] = []
  const inside = new Set(
    await withoutLinked(
      handle,
      files.map(file => file.path),
    ),
  )
  // A repository within the repository stays where it is.
  const own = files.filter(({ path }) => inside.has(path) && !path.endsWith('/'))
  const putBack = async () => {
    const paths = own.map(file => file.path)
    // What somebody has saved there meanwhile is newer. Where git can't tell, nothing is written over.
    const changed = paths.length ? await changedFiles(handle, paths).catch(() => own) : []
    const saved = new Set(changed.map(file => file.path))
    // Before the others come back: "README.md" may be the new name of "Readme.md", and many a disk takes the two for one.
    for (const path of await withoutLinked(handle, gone)) {
      if (!saved.has(path)) await rm(join(handle.dir, path), { force: true }).catch(() => {})
    }
    await bringBack(handle, saved)
  }
  try {
    // What has taken the place of a folder goes first: it may be a link to somebody's files elsewhere.
    for (const path of own.map(file => file.path).toSorted()) {
      // A folder that has taken the place of a file goes with its own files.
      if (await fingerprintOf(join(handle.dir, path))) await move(join(handle.dir, path), join(room, path))
      else gone.push(path)
    }
    await restoreCommitted(
      handle,
      own.filter(file => !file.untracked).map(file => file.path),
    )
  } catch (error) {
    await putBack()
    throw new GitError(`Couldn’t set the stage’s files aside: ${messageOf(error)}`)
  }
  return putBack
}

async function restoreCommitted(handle: CheckoutHandle, paths: string[]): Promise<void> {
  if (!paths.length) return
  const long = { input: asInput(paths), timeoutMs: WORK_TREE_TIMEOUT_MS }
  await gitOrThrow(handle, ['restore', '--source=HEAD', '--staged', ...PATHS_FROM_INPUT], long)
  await writeMissing(handle, paths)
}

/** Whatever waits takes its place again, over the branch's own version: that one is committed. What has changed stays. */
async function bringBack(handle: CheckoutHandle, changed: ReadonlySet<string>): Promise<void> {
  const room = asideFolder(handle)
  const stuck: string[] = []
  for (const path of await filesBelow(room)) {
    const isTaken = changed.has(path) && (await exists(join(handle.dir, path)))
    const isBack = !isTaken && (await moveInside(handle, join(room, path), path))
    if (!isBack && !(await placeNextTo(handle, join(room, path), path))) stuck.push(path)
  }
  if (stuck.length) {
    throw new GitError(`${someOf(stuck)} can’t be put back into ${handle.display}. It waits in ${room}.`)
  }
  await rm(room, { recursive: true, force: true })
}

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

/** Under another name, or in another folder where somebody has made a file of its own one. */
export async function placeNextTo(handle: CheckoutHandle, from: string, path: string): Promise<boolean> {
  for (let number = 1; ; number++) {
    let isTaken = false
    for (const place of [path + recoveredMark(number), path.replace('/', `${recoveredMark(number)}/`)]) {
      if (await exists(join(handle.dir, place))) isTaken ||= place !== path
      else if (await moveInside(handle, from, place)) return true
    }
    if (!isTaken) return false
  }
}

const recoveredMark = (number: number) => `.recovered${number > 1 ? `-${number}` : ''}`

/** What the files hold that were placed next to this one. */
export async function versionsNextTo({ dir }: CheckoutHandle, path: string): Promise<string[]> {
  const versions: string[] = []
  for (let number = 1; ; number++) {
    const version = await readFile(join(dir, path + recoveredMark(number)), 'utf8').catch(() => null)
    if (version === null) return versions
    versions.push(version)
  }
}

/** Without those behind a link that isn't one of them: it stays, and there they are somebody's files elsewhere. */
export async function withoutLinked(handle: CheckoutHandle, paths: readonly string[]): Promise<string[]> {
  const asked = new Set(paths)
  const links = new Set<string>()
  const folders = new Set(paths.flatMap(path => selfAndParents(path).slice(1)))
  const look = async (folder: string) => {
    const found = await lstat(join(handle.dir, folder)).catch(() => null)
    if (found?.isSymbolicLink()) links.add(folder)
  }
  await Promise.all([...folders].map(look))
  return paths.filter(path => {
    const first = selfAndParents(path)
      .slice(1)
      .findLast(at => links.has(at))
    return !first || asked.has(first)
  })
}

/** What a file is like, so that it tells whether somebody has saved it since. */
export async function fingerprintsOf(
  handle: CheckoutHandle,
  paths: readonly string[],
): Promise<Fingerprints> {
  const looks = await Promise.all(paths.map(path => fingerprintOf(join(handle.dir, path))))
  return new Map(paths.map((path, at) => [path, looks[at]]))
}

type Fingerprints = ReadonlyMap<string, string | undefined>

async function fingerprintOf(place: string): Promise<string | undefined> {
  const found = await lstat(place).catch(() => null)
  return found && !found.isDirectory() ? `${found.mtime.getTime()} ${found.size}` : undefined
}

/**
 * Deletes files, but for what somebody has saved there since they looked like this: only once a file is away, nobody can. Gives the
 * latter.
 */
export async function deleteUnchanged(
  handle: CheckoutHandle,
  paths: readonly string[],
  looks: Fingerprints,
): Promise<string[]> {
  const newer = new Set<string>()
  const takeOne = async (path: string) => {
    const place = join(handle.dir, path)
    const taken = join(asideFolder(handle), path)
    if (!(await fingerprintOf(place))) return
    // Somebody may delete it right now.
    await move(place, taken).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
    })
    if ((await fingerprintOf(taken)) === looks.get(path)) await rm(taken, { force: true })
    else newer.add(path)
  }
  // What has taken the place of a folder goes first: through a link there, the others would be somebody's files elsewhere.
  const folders = new Set(paths.flatMap(path => selfAndParents(path).slice(1)))
  for (const path of paths.filter(path => folders.has(path)).toSorted()) await takeOne(path)
  // One by one, the files of a "node_modules" would take minutes.
  const others = paths.filter(path => !folders.has(path))
  for (let at = 0; at < others.length; at += FILES_AT_ONCE) {
    await Promise.all(others.slice(at, at + FILES_AT_ONCE).map(takeOne))
  }
  await bringBack(handle, newer)
  return [...newer]
}

const FILES_AT_ONCE = 100

/** What a process left that ended in between. What was changed since then stays, and has the older file beside it. */
export async function recoverFiles(handle: CheckoutHandle): Promise<void> {
  const files = await filesBelow(asideFolder(handle))
  if (!files.length) return
  const changed = await changedFiles(handle, files)
  await bringBack(handle, new Set(changed.map(file => file.path))).catch(() => {})
}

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
    // Also those of a link, which a copy would have from now.
    await lutimes(to, atime, mtime)
    await rm(from)
  }
}

// Looks after files that are in no commit and in no stash, those with keys and whatever else git ignores, while others' programs run in the
// folder: whoever deletes one takes the only copy there is.

import { constants, copyFile, cp, lstat, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isSecret } from '../commands/add'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'
import { IN_GENERATED_FOLDER } from '../commands/masses'
import { exists } from '../exists'
import { filesBelow, placeNextTo, versionsNextTo } from './out-of-the-way'
import { placeInside } from './place-inside'

/**
 * Larger files aren't looked after, nor are folders with more files, and of all others the smallest up to this sum: they are copied before
 * each turn of an agent.
 */
const LARGEST_FILE = 16 * 2 ** 20
const MOST_FILES = 1000
const MOST_BYTES = 64 * 2 ** 20

/**
 * The application or others' programs make these anew, and some are misled when an old one is back: a server that finds its ".pid" doesn't
 * start, and a test that was compiled or generated would run for code that is gone.
 */
const TEMPORARY =
  /(?:^|\/)(?:\.git|\.vask|te?mp|logs?|[\w.-]*cache|test-results|[\w-]+-report)\/|(?:\.(?:log|pid|lock|te?mp|tsbuildinfo|[cm]?[jt]sx?|map|py[co]?|class|java|kt|cs|go|rs|dart|o)|cache|-shm)$/i

/** What a database hasn't taken in yet. Beside a newer one, it would spoil that. */
const BESIDE_DATABASE = /^(.+)-(?:wal|journal)$/

const copiesFolder = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'unversioned')

export async function copyUnversioned(handle: CheckoutHandle): Promise<void> {
  const list = async (...which: string[]) =>
    (await gitOrThrow(handle, ['ls-files', '--others', '--exclude-standard', '-z', ...which])).split('\0')
  // A folder that is ignored as a whole stands for all in it.
  const ignored = (await list('--ignored', '--directory')).filter(Boolean)
  const keys = [...(await list()), ...ignored].filter(isSecret)
  const others = ignored.filter(
    path => !isSecret(path) && !IN_GENERATED_FOLDER.test(path) && !TEMPORARY.test(path),
  )
  await rm(copiesFolder(handle), { recursive: true, force: true })
  const copy = (path: string) =>
    cp(join(handle.dir, path), join(copiesFolder(handle), path), {
      preserveTimestamps: true,
      mode: constants.COPYFILE_FICLONE,
    })
  for (const { path } of await sizesOf(handle, keys)) await copy(path)
  const files = (await Promise.all(others.map(path => filesAt(handle, path)))).flat()
  let sum = 0
  for (const { path, size } of await sizesOf(handle, files)) {
    sum += size
    if (size > LARGEST_FILE || sum > MOST_BYTES) return
    // Half a copy is worse than none.
    await copy(path).catch(() => rm(join(copiesFolder(handle), path), { force: true }))
  }
}

async function filesAt({ dir }: CheckoutHandle, path: string): Promise<string[]> {
  if (!path.endsWith('/')) return [path]
  const folders: string[] = [path]
  const files: string[] = []
  for (const folder of folders) {
    for (const entry of await readdir(join(dir, folder), { withFileTypes: true }).catch(() => [])) {
      const place = `${folder}${entry.name}${entry.isDirectory() ? '/' : ''}`
      if (!IN_GENERATED_FOLDER.test(place) && !TEMPORARY.test(place)) {
        ;(entry.isDirectory() ? folders : files).push(place)
      }
    }
    if (folders.length + files.length > MOST_FILES) return []
  }
  return files
}

/** Of files alone, the smallest first. */
async function sizesOf({ dir }: CheckoutHandle, paths: readonly string[]) {
  const found = await Promise.all(
    paths.map(async path => ({ path, stat: await lstat(join(dir, path)).catch(() => null) })),
  )
  return found
    .flatMap(({ path, stat }) => (stat?.isFile() ? { path, size: stat.size } : []))
    .toSorted((a, b) => a.size - b.size)
}

/**
 * A file that is gone takes its place again. One with keys that has lost a line of what it had gets the earlier version beside it, unless
 * one there has that line. All others are written by programs, tests among them, and stay as they are.
 */
export async function bringBackUnversioned(handle: CheckoutHandle): Promise<void> {
  const back = new Set<string>()
  for (const path of (await filesBelow(copiesFolder(handle))).toSorted()) {
    const copy = join(copiesFolder(handle), path)
    const [, database] = BESIDE_DATABASE.exec(path) ?? []
    if (database && !back.has(database)) continue
    if (await putBack(handle, copy, path)) back.add(path)
    else if (!(await isKept(handle, copy, path))) await placeNextTo(handle, copy, path)
  }
  await rm(copiesFolder(handle), { recursive: true, force: true })
}

/** Never over anything: somebody may be saving it right now. */
const putBack = (handle: CheckoutHandle, copy: string, path: string): Promise<boolean> =>
  placeInside(handle, path)
    .then(place => copyFile(copy, place, constants.COPYFILE_EXCL))
    .then(
      () => true,
      () => false,
    )

async function isKept(handle: CheckoutHandle, copy: string, path: string): Promise<boolean> {
  if (!isSecret(path)) return exists(join(handle.dir, path))
  const now = await readFile(join(handle.dir, path), 'utf8').catch(() => '')
  const texts = [now, ...(await versionsNextTo(handle, path))]
  const lines = new Set(texts.flatMap(text => text.split(/\r?\n/)).map(line => line.trim()))
  return (await readFile(copy, 'utf8')).split(/\r?\n/).every(line => lines.has(line.trim()))
}

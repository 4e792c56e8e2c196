// Takes some of the folder's changes out of it into git's stash, and nothing else along with them.

import { basename } from 'node:path'
import { addUnfinished } from '../commands/add'
import { addIgnored, selfAndParents } from '../commands/add-ignored'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, must } from '../commands/git'
import { dropEntry, makeEntry, storeEntry } from '../commands/stash'
import { unstage } from '../commands/unstage'
import { writeMissing } from '../commands/write-missing'
import { deleteUnchanged, fingerprintsOf, withoutLinked } from './out-of-the-way'
import { filesOfTree, indexLine, inOwnIndex, writeTree } from './own-index'

/** Moves the changes of these paths since the tree `before` into a stash entry, and gives its name. */
export async function moveToStash(
  handle: CheckoutHandle,
  label: string,
  paths: string[],
  before: string,
): Promise<string> {
  const { tree, files } = await snapshotWith(handle, paths)
  const entry = await stashFilesAs(handle, label, files, tree)
  const { ignored, notRestored } = await restore(handle, files, { now: tree, before })
  if (ignored.length) {
    // These stay in the folder, so the entry is made anew without them.
    const stayingFiles = new Set(ignored)
    const moved = files.filter(path => !stayingFiles.has(path))
    await stashFilesAs(handle, label, moved, tree)
    await dropEntry(handle, entry)
  }

  // Unfinished work that couldn't be given back would be lost: it gets an entry of its own.
  const unfinished = new Set(notRestored.length ? await differing(handle, 'HEAD', before) : [])
  const missing = notRestored.filter(path => unfinished.has(path))
  if (missing.length) await stashFilesAs(handle, `${label} (as it was before)`, missing, before)
  return `plovin: ${label}`
}

/**
 * Saves the folder as a tree. When git ignores what lies at one of these paths, that is in the tree as well, and
 * `files` has it besides the paths.
 */
const snapshotWith = (handle: CheckoutHandle, paths: string[]): Promise<{ tree: string; files: string[] }> =>
  inOwnIndex(handle, async own => {
    await addUnfinished(own)
    const tree = await writeTree(own)
    const filesInTree = await filesOfTree(own, tree)
    const missing = paths.filter(path => !filesInTree.has(path))
    const ignored = await addIgnored(own, missing)
    if (!ignored.length) return { tree, files: paths }
    return { tree: await writeTree(own), files: [...new Set([...paths, ...ignored])] }
  })

/** Stores a stash entry with these files as a tree or commit has them. Nothing changes in the folder. */
export async function stashFilesAs(
  handle: CheckoutHandle,
  label: string,
  paths: string[],
  source: string,
): Promise<string> {
  const files = await filesOfTree(handle, source)
  // `source` is an id, and all of git's ids have the same length.
  const lines = paths.map(path => indexLine(files, path, source.length))
  const tree = await inOwnIndex(handle, async own => {
    await must(own, ['read-tree', 'HEAD'])
    // Sorted, deletions come first: a folder may have taken the place of a file.
    const input = `${lines.toSorted().join('\0')}\0`
    await must(own, ['update-index', '-z', '--index-info'], { input })
    return writeTree(own)
  })
  const entry = await makeEntry(handle, label, tree, 'HEAD^{tree}')
  await storeEntry(handle, label, entry)
  return entry
}

/**
 * Gives these files in the folder the content that they have in the tree `before`, deletes those that it lacks, and
 * unstages all of them. Two kinds stay as they are:
 * - what somebody has saved since the tree `now`. `notRestored` names the files of `before` that couldn't be given back.
 * - what git ignores (`ignored`), now that a .gitignore has its rules back.
 */
export async function restore(
  handle: CheckoutHandle,
  files: string[],
  { now, before }: { now: string; before: string },
): Promise<{ ignored: string[]; notRestored: string[] }> {
  await unstage(handle, files)
  const filesBefore = await filesOfTree(handle, before)
  const fingerprints = await fingerprintsOf(handle, files)
  const { tree: folder } = await snapshotWith(handle, files)

  // What somebody has saved since `now` stays: no file is restored in its place, below it, or where it has its folder.
  const newer = new Set(await differing(handle, now, folder))
  const newerPlaces = new Set([...newer].flatMap(selfAndParents))
  const paths = (await withoutLinked(handle, files)).filter(
    path => !newerPlaces.has(path) && !selfAndParents(path).some(place => newer.has(place)),
  )

  // Many a disk takes "README.md" and "Readme.md" for one file: when one is deleted, the other has to be written.
  const pathsByLowerCase = new Map([...filesBefore.keys()].map(path => [path.toLowerCase(), path]))
  const pathsBefore = paths.flatMap(path =>
    filesBefore.has(path) ? path : (pathsByLowerCase.get(path.toLowerCase()) ?? []),
  )
  const toWrite = [...new Set(pathsBefore)].filter(path => !newer.has(path))

  // What is in the place of these files, or of their folders, is deleted first.
  const neededPlaces = new Set(toWrite.flatMap(selfAndParents))
  const isInTheWay = (path: string) =>
    neededPlaces.has(path) || selfAndParents(path).some(place => pathsByLowerCase.has(place.toLowerCase()))
  const savedJustNow = await deleteUnchanged(handle, paths.filter(isInTheWay), fingerprints)
  const isWritten = await writeBack(handle, before, toWrite)

  // All others are new since `before`.
  const newFiles = paths.filter(path => !isInTheWay(path))
  const ignored = toWrite.some(path => basename(path) === '.gitignore')
    ? await ignoredAmong(handle, newFiles)
    : []
  const ignoredSet = new Set(ignored)
  await deleteUnchanged(
    handle,
    newFiles.filter(path => !ignoredSet.has(path)),
    fingerprints,
  )

  const restored = new Set(isWritten ? paths.filter(path => !savedJustNow.includes(path)) : [])
  const notRestored = files.filter(path => filesBefore.has(path) && !restored.has(path))
  return { ignored, notRestored }
}

async function ignoredAmong(handle: CheckoutHandle, paths: string[]): Promise<string[]> {
  if (!paths.length) return []
  const { stdout } = await git(handle, ['check-ignore', '-z', '--stdin'], { input: paths.join('\0') })
  return [...new Set(stdout.split('\0').filter(Boolean))]
}

/** Writes these files as the tree has them. False when something was in the way. */
async function writeBack(handle: CheckoutHandle, tree: string, paths: string[]): Promise<boolean> {
  if (!paths.length) return true
  return inOwnIndex(handle, async own => {
    await must(own, ['read-tree', '--no-sparse-checkout', tree])
    return writeMissing(own, paths)
  })
}

// Takes some of the folder's changes out of it into git's stash, and nothing else along with them.

import { basename } from 'node:path'
import { addUnfinished } from '../commands/add'
import { addIgnored, selfAndParents } from '../commands/add-ignored'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { dropEntry, makeEntry, storeEntry } from '../commands/stash'
import { unstage } from '../commands/unstage'
import { writeMissing } from '../commands/write-missing'
import { deleteUnchanged, fingerprintsOf, withoutLinked } from './out-of-the-way'
import { filesOfTree, inOwnIndex, writeTree } from './own-index'

/** The files get back what they had in the tree `before`. Gives the name of the entry. */
export async function moveToStash(
  handle: CheckoutHandle,
  label: string,
  asked: string[],
  before: string,
): Promise<string> {
  const { now, files } = await snapshotWith(handle, asked)
  const entry = await stashFilesAs(handle, label, files, now)
  const { ignored, saved } = await restore(handle, files, { now, before })
  if (ignored.length) {
    const others = new Set(ignored)
    const moved = files.filter(path => !others.has(path))
    await stashFilesAs(handle, label, moved, now)
    await dropEntry(handle, entry)
  }
  const unfinished = new Set(saved.length ? await differing(handle, 'HEAD', before) : [])
  const missed = saved.filter(path => unfinished.has(path))
  if (missed.length) await stashFilesAs(handle, `${label} (as it was before)`, missed, before)
  return `plovin: ${label}`
}

/** The folder as a tree, with what git ignores by now where these files are: `files` has that, too. */
const snapshotWith = (handle: CheckoutHandle, asked: string[]): Promise<{ now: string; files: string[] }> =>
  inOwnIndex(handle, async own => {
    await addUnfinished(own)
    const now = await writeTree(own)
    const there = await filesOfTree(own, now)
    const missing = asked.filter(path => !there.has(path))
    const ignored = await addIgnored(own, missing)
    return ignored.length
      ? { now: await writeTree(own), files: [...new Set([...asked, ...ignored])] }
      : { now, files: asked }
  })

/** An entry with these files as they are in that tree or commit. Nothing changes in the folder. */
export async function stashFilesAs(
  handle: CheckoutHandle,
  label: string,
  files: string[],
  now: string,
): Promise<string> {
  const there = await filesOfTree(handle, now)
  const lines = files.map(path => `${there.get(path) ?? `0 ${'0'.repeat(now.length)}`}\t${path}`)
  const tree = await inOwnIndex(handle, async own => {
    await gitOrThrow(own, ['read-tree', 'HEAD'])
    // First what is gone: a folder may have taken the place of a file.
    const input = `${lines.toSorted().join('\0')}\0`
    await gitOrThrow(own, ['update-index', '-z', '--index-info'], { input })
    return writeTree(own)
  })
  const entry = await makeEntry(handle, label, tree, 'HEAD^{tree}')
  await storeEntry(handle, label, entry)
  return entry
}

/**
 * In the folder alone: whatever was staged of them isn't anymore. What somebody has saved since it was `now` stays (`saved`: what
 * would have come back there), and so does what git ignores again now that it has its rules back.
 */
export async function restore(
  handle: CheckoutHandle,
  files: string[],
  { now, before }: { now: string; before: string },
): Promise<{ ignored: string[]; saved: string[] }> {
  await unstage(handle, files)
  const known = await filesOfTree(handle, before)
  const looks = await fingerprintsOf(handle, files)
  const newer = new Set(await differing(handle, now, (await snapshotWith(handle, files)).now))
  const above = new Set([...newer].flatMap(selfAndParents))
  const paths = (await withoutLinked(handle, files)).filter(
    path => !above.has(path) && !selfAndParents(path).some(at => newer.has(at)),
  )
  // Many a disk takes "README.md" for "Readme.md": whoever deletes the one has to write the other.
  const names = new Map([...known.keys()].map(path => [path.toLowerCase(), path]))
  const twins = paths.flatMap(path => (known.has(path) ? path : (names.get(path.toLowerCase()) ?? [])))
  const back = [...new Set(twins)].filter(path => !newer.has(path))
  const places = new Set(back.flatMap(selfAndParents))
  const isInTheWay = (path: string) =>
    places.has(path) || selfAndParents(path).some(at => names.has(at.toLowerCase()))
  const justNow = await deleteUnchanged(handle, paths.filter(isInTheWay), looks)
  const isBack = await writeBack(handle, before, back)
  const others = paths.filter(path => !isInTheWay(path))
  const rules = back.some(path => basename(path) === '.gitignore')
  const args = ['check-ignore', '-z', '--stdin']
  const ignored = rules && others.length ? (await git(handle, args, { input: others.join('\0') })).stdout : ''
  const left = new Set(ignored.split('\0').filter(Boolean))
  const gone = others.filter(path => !left.has(path))
  await deleteUnchanged(handle, gone, looks)
  const done = new Set(isBack ? paths.filter(path => !justNow.includes(path)) : [])
  return { ignored: [...left], saved: files.filter(path => known.has(path) && !done.has(path)) }
}

async function writeBack(handle: CheckoutHandle, tree: string, paths: string[]): Promise<boolean> {
  if (!paths.length) return true
  return inOwnIndex(handle, async own => {
    await gitOrThrow(own, ['read-tree', '--no-sparse-checkout', tree])
    return writeMissing(own, paths)
  })
}

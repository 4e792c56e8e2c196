// Takes some of the folder's changes out of it into git's stash, and nothing else along with them.

import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { addPossible } from '../commands/add'
import { addIgnored, upwards } from '../commands/add-ignored'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { drop, storable, store } from '../commands/stash'
import { FROM_INPUT, unstage } from '../commands/unstage'
import { filesIn, inOwnIndex, writeTree } from './own-index'

/** The files get back what they had in the tree `before`. Gives the name of the entry. */
export async function moveToStash(
  handle: CheckoutHandle,
  label: string,
  asked: string[],
  before: string,
): Promise<string> {
  const { now, files } = await lookAt(handle, asked)
  const entry = await keep(handle, label, files, now)
  const ignored = await restore(handle, files, { now, before })
  if (ignored.length) {
    const others = new Set(ignored)
    const moved = files.filter(path => !others.has(path))
    await keep(handle, label, moved, now)
    await drop(handle, entry)
  }
  return `plovin: ${label}`
}

/** The folder as a tree, with what git ignores by now where these files are: `files` has that, too. */
const lookAt = (handle: CheckoutHandle, asked: string[]): Promise<{ now: string; files: string[] }> =>
  inOwnIndex(handle, async own => {
    await addPossible(own)
    const now = await writeTree(own)
    const there = await filesIn(own, now)
    const missing = asked.filter(path => !there.has(path))
    const ignored = await addIgnored(own, missing)
    return ignored.length
      ? { now: await writeTree(own), files: [...new Set([...asked, ...ignored])] }
      : { now, files: asked }
  })

async function keep(handle: CheckoutHandle, label: string, files: string[], now: string): Promise<string> {
  const there = await filesIn(handle, now)
  const lines = files.map(path => `${there.get(path) ?? `0 ${'0'.repeat(now.length)}`}\t${path}`)
  const tree = await inOwnIndex(handle, async own => {
    await must(own, ['read-tree', 'HEAD'])
    // First what is gone: a folder may have taken the place of a file.
    const input = `${lines.toSorted().join('\0')}\0`
    await must(own, ['update-index', '-z', '--index-info'], { input })
    return writeTree(own)
  })
  const entry = await storable(handle, label, tree, 'HEAD^{tree}')
  await store(handle, label, entry)
  return entry
}

/**
 * In the folder alone: whatever was staged of them isn't anymore. What somebody has saved since it was `now` stays, and so does what
 * git ignores again now that it has its rules back. Gives the latter.
 */
export async function restore(
  handle: CheckoutHandle,
  files: string[],
  { now, before }: { now: string; before: string },
): Promise<string[]> {
  await unstage(handle, files)
  const known = await filesIn(handle, before)
  const saved = new Set(await differing(handle, now, (await lookAt(handle, files)).now))
  const above = new Set([...saved].flatMap(upwards))
  const paths = files.filter(path => !above.has(path) && !upwards(path).some(at => saved.has(at)))
  const back = paths.filter(path => known.has(path))
  if (back.length)
    await must(
      handle,
      ['--literal-pathspecs', 'restore', `--source=${before}`, '--worktree', ...FROM_INPUT],
      {
        input: back.join('\0'),
        timeoutMs: WORK_TREE_TIMEOUT_MS,
      },
    )
  const places = new Set(back.flatMap(upwards))
  const others = paths.filter(path => !places.has(path) && !upwards(path).some(at => known.has(at)))
  const rules = back.some(path => basename(path) === '.gitignore')
  const args = ['check-ignore', '-z', '--stdin']
  const ignored = rules && others.length ? (await git(handle, args, { input: others.join('\0') })).stdout : ''
  const left = new Set(ignored.split('\0').filter(Boolean))
  const gone = others.filter(path => !left.has(path))
  // One by one, those of a "node_modules" would take a minute.
  for (let at = 0; at < gone.length; at += AT_ONCE) {
    const some = gone.slice(at, at + AT_ONCE)
    await Promise.all(some.map(path => rm(join(handle.dir, path), { recursive: true, force: true })))
  }
  return [...left]
}

const AT_ONCE = 100

// Moves local changes into an entry of the user's git stash, and brings them back. Files that git ignores stay where they
// are, and so do those with keys in them.

import { addPossible } from './add'
import { ask, type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from './git'
import { identity } from './identity'
import { only } from './pathspec'

const LONG = { timeoutMs: WORK_TREE_TIMEOUT_MS }

/**
 * Gives the entry’s commit, null when there was nothing to move. A merge that is under way is given up with it.
 * `before` hears of the entry while everything is still in place.
 */
export async function stash(
  handle: CheckoutHandle,
  label: string,
  before: (entry: string) => Promise<unknown> = async () => {},
): Promise<string | null> {
  // Git's own command fails after "git add --intent-to-add", and takes the files with keys along.
  const index = await git(handle, ['write-tree'])
  const { staged } = await addPossible(handle)
  let entry: string | null = null
  if (staged.length) {
    const all = (await must(handle, ['write-tree'])).trim()
    entry = await storable(handle, label, all, index.code === 0 ? index.stdout.trim() : all)
    await before(entry)
    await store(handle, label, entry)
  }
  await must(handle, ['reset', '--hard', '--quiet'], LONG)
  return entry
}

const textOf = (label: string) => `plovin: ${label}`

/** A commit in the form that git gives its entries: the work tree's files, and behind them those that were staged. */
export async function storable(
  handle: CheckoutHandle,
  label: string,
  files: string,
  staged: string,
): Promise<string> {
  const author = await identity(handle)
  const record = async (tree: string, ...parents: string[]) => {
    const from = ['HEAD', ...parents].flatMap(parent => ['-p', parent])
    return (await must(handle, [...author, 'commit-tree', tree, ...from, '-m', textOf(label)])).trim()
  }
  return record(files, await record(staged))
}

export async function store(handle: CheckoutHandle, label: string, entry: string): Promise<void> {
  await must(handle, [...(await identity(handle)), 'stash', 'store', '--message', textOf(label), entry])
}

/**
 * False when the changes don't apply on what is checked out now, or on what somebody has saved there meanwhile: then the entry
 * stays, and the work tree is as before.
 */
export async function unstash(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const name = await entryName(handle, entry)
  if (!name) return false
  const since = ['diff', '--name-only', '--no-renames', '--ignore-submodules', '-z', 'HEAD']
  const saved = (await must(handle, since)).split('\0').filter(Boolean)
  if (saved.length && (await isInTheWay(handle, entry, saved))) return false
  // What was staged stays staged where that is possible.
  for (const staged of [['--index'], []]) {
    if ((await git(handle, ['stash', 'pop', '--quiet', ...staged, name], LONG)).code === 0) {
      await unstageNew(handle, entry)
      return true
    }
    if (!saved.length) await must(handle, ['reset', '--hard', '--quiet'], LONG)
  }
  return false
}

/** Bringing the entry back could end halfway, and only by throwing away what was saved could that be undone. */
async function isInTheWay(handle: CheckoutHandle, entry: string, saved: readonly string[]): Promise<boolean> {
  const before = `${entry}^1`
  const args = ['diff-tree', '-r', '--name-only', '--no-renames', '-z', before, entry]
  const paths = (await must(handle, args)).split('\0').filter(Boolean)
  if (paths.some(path => saved.includes(path))) return true
  return (await ask(handle, ['diff', '--quiet', before, 'HEAD', ...only(paths)])) === null
}

/** Git takes a new file for staged. */
export async function unstageNew(handle: CheckoutHandle, entry: string): Promise<void> {
  const args = [
    'diff-tree',
    '-r',
    '--name-only',
    '--no-renames',
    '--diff-filter=A',
    '-z',
    `${entry}^2`,
    entry,
  ]
  const added = (await must(handle, args)).split('\0').filter(Boolean)
  if (added.length) await must(handle, ['reset', '--quiet', ...only(added)])
}

/** The user may have stashed something of their own meanwhile. */
export async function entryName(handle: CheckoutHandle, entry: string): Promise<string | null> {
  const at = (await must(handle, ['stash', 'list', '--format=%H'])).split('\n').indexOf(entry)
  return at < 0 ? null : `stash@{${at}}`
}

// Takes the user's uncommitted changes past a command that they are in the way of. They wait in git's stash meanwhile, so
// that neither a conflict nor a crash can lose them.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import type { ChildRunResult } from '../../core/process'
import { changedFiles } from '../commands/changed-files'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { dropEntry, entryName, stash, storeEntry, unstageNew, unstash } from '../commands/stash'
import { tryMerge } from '../commands/try-merge'
import { unmergedPaths } from '../commands/unmerged-paths'
import { whyFailed } from '../commands/why'
import { placeNextTo } from './out-of-the-way'
import { filesOfTree, inOwnIndex, writeTree } from './own-index'

const BLOCKED = /overwritten|local changes|untracked working tree files|would lose untracked/i

export interface Wording {
  /** "switching to main" */
  doing: string
  /** "Switched to main" */
  done: string
}

/** Gives what became of the command, which leaves everything as it was when it fails. */
export async function withLocalChanges<T extends ChildRunResult>(
  handle: CheckoutHandle,
  { doing, done }: Wording,
  command: () => Promise<T>,
): Promise<T> {
  const first = await command()
  if (first.code === 0 || !BLOCKED.test(first.stderr + first.stdout)) return first
  const entry = await stash(handle, `before ${doing}`, entry => markEntry(handle, entry)).catch(
    async error => {
      await markEntry(handle, null)
      throw error
    },
  )
  if (!entry) return first
  const second = await command()
  const back = await unstash(handle, entry)
  const beside = back ? [] : await bringBackWhatFits(handle, entry).catch(() => null)
  await markEntry(handle, null)
  const how = second.code === 0 ? done : `Git failed at ${doing} (${whyFailed(second)})`
  if (beside?.length) {
    handle.notices.push(
      `${how}. ${someOf(beside)} has changed there, too: yours is beside it in ${handle.display}, with “.recovered” in its name.`,
    )
  }
  if (!beside) {
    throw new GitError(
      `${how}, but the local changes didn’t apply on it; they’re kept in git stash (${handle.display}).`,
    )
  }
  return second
}

/**
 * Brings back those changes that apply, where not all do. The user's versions of all other files get a place beside these, where an
 * editor finds them. Gives these files; null when even that doesn't work, and everything waits in the stash.
 */
async function bringBackWhatFits(handle: CheckoutHandle, entry: string): Promise<string[] | null> {
  const base = `${entry}^1`
  const author = await identity(handle)
  const makeCommit = async (tree: string, ...parents: string[]) =>
    (
      await gitOrThrow(handle, [
        ...author,
        'commit-tree',
        tree,
        ...parents.flatMap(parent => ['-p', parent]),
        '-m',
        'what fits',
      ])
    ).trim()
  const merged = await tryMerge(handle, await makeCommit('HEAD^{tree}', base), entry)
  if (!merged) return null
  const own = await differing(handle, base, entry)
  // Somebody may be saving there right now.
  const busy = new Set((await changedFiles(handle)).map(({ path }) => path))
  const conflicts = new Set(merged.conflicts)
  const apart = own.filter(path => conflicts.has(path) || busy.has(path))
  if (!apart.length) return null
  const before = await filesOfTree(handle, base)
  const now = await filesOfTree(handle, entry)
  const fits = await inOwnIndex(handle, async index => {
    await gitOrThrow(index, ['read-tree', entry])
    const lines = apart.map(path => `${before.get(path) ?? `0 ${'0'.repeat(entry.length)}`}\t${path}`)
    await gitOrThrow(index, ['update-index', '-z', '--index-info'], { input: `${lines.join('\0')}\0` })
    return writeTree(index)
  })
  if (apart.length < own.length) {
    const part = await makeCommit(fits, base, await makeCommit(`${base}^{tree}`, base))
    await storeEntry(handle, 'what fits', part)
    if (!(await unstash(handle, part))) {
      await dropEntry(handle, part)
      return null
    }
  }
  const there = apart.filter(path => now.has(path))
  const copies = join(handle.gitDir, 'plovin', 'beside-changed')
  await inOwnIndex(handle, async index => {
    await gitOrThrow(index, ['read-tree', entry])
    await gitOrThrow(index, ['checkout-index', `--prefix=${copies}/`, '-z', '--stdin'], {
      input: there.join('\0'),
    })
  })
  for (const path of there) {
    if (!(await placeNextTo(handle, join(copies, path), path))) return null
  }
  await rm(copies, { recursive: true, force: true })
  await dropEntry(handle, entry)
  return there
}

/** Names the entry that is on its way, for whoever comes after a process that was killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'stashed')

async function markEntry(handle: CheckoutHandle, entry: string | null): Promise<void> {
  if (!entry) return rm(markFile(handle), { force: true })
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), entry)
}

/**
 * Brings back what such a process had stashed. With newer changes in the folder it stays in the stash, and so it does while the
 * user resolves what they have taken out of there themselves.
 */
export async function recoverChanges(handle: CheckoutHandle): Promise<void> {
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return
  const waits = entry && (await entryName(handle, entry))
  // Before it was out of the folder, or after it came back. Git throws away after some weeks what nobody needs.
  if (entry && !waits && (await sha(handle, entry))) await unstageNew(handle, entry)
  if (waits && (await clearHalfway(handle, entry))) await unstash(handle, entry)
  await markEntry(handle, null)
}

/** The killed process may have ended before everything was out of the folder, or while it came back. False when there is more than that. */
async function clearHalfway(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const changed = (await changedFiles(handle)).filter(file => !file.untracked)
  if (!changed.length) return true
  if ((await unmergedPaths(handle)).length) return false
  const list = await gitOrThrow(handle, ['diff', '--name-only', '--no-renames', '-z', entry])
  const others = new Set(list.split('\0'))
  if (changed.some(file => others.has(file.path))) return false
  await gitOrThrow(handle, ['add', '--update'])
  return (await git(handle, ['reset', '--merge', '--quiet'])).code === 0
}

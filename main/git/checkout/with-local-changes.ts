// Runs git commands that the user's uncommitted changes are in the way of. The changes wait in git's stash meanwhile,
// so that neither a conflict nor a crash can lose them.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import type { ChildRunResult } from '../../core/process'
import { changedFiles } from '../commands/changed-files'
import { differing } from '../commands/differing'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { dropEntry, entryName, stash, storeEntry, unstageNew, unstash } from '../commands/stash'
import { tryMerge } from '../commands/try-merge'
import { unmergedPaths } from '../commands/unmerged-paths'
import { why } from '../commands/why'
import { placeNextTo } from './out-of-the-way'
import { filesOfTree, indexLine, inOwnIndex, writeTree } from './own-index'

/** Git refuses to overwrite local changes. */
const BLOCKED = /overwritten|local changes|untracked working tree files|would lose untracked/i

/** How messages call the command. */
export interface Wording {
  /** "switching to main" */
  doing: string
  /** "Switched to main" */
  done: string
}

/**
 * Runs `command`, and again without the local changes when these are in its way. A command that fails has to leave
 * everything as it was. Gives its result.
 */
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
  const isBack = await unstash(handle, entry)
  // Null: none of the changes could be brought back, so they are still in the stash.
  const brought = isBack ? ALL_BACK : await bringBackWhatFits(handle, entry).catch(() => null)
  await markEntry(handle, null)

  const outcome = second.code === 0 ? done : `Git failed at ${doing} (${why(second)})`
  if (brought?.beside.length) {
    handle.notices.push(
      `${outcome}. ${someOf(brought.beside)} has changed there, too: yours is beside it in ${handle.display}, with “.recovered” in its name.`,
    )
  }
  if (brought?.inStash.length) {
    handle.notices.push(
      `${outcome}. ${someOf(brought.inStash)} has changed there, too: yours is kept in git stash (${handle.display}).`,
    )
  }
  if (!brought) {
    throw new GitError(
      `${outcome}, but the local changes didn’t apply on it; they’re kept in git stash (${handle.display}).`,
    )
  }
  return second
}

/** The files whose changes couldn't be brought back to their places. */
interface BroughtBack {
  /** The user's versions are beside them. */
  beside: string[]
  /** No place could be found for the user's versions, as for a very long name: the stash still has them. */
  inStash: string[]
}

const ALL_BACK: BroughtBack = { beside: [], inStash: [] }

/**
 * Brings back the changes of an entry that apply. Of each other file, the user's version is placed beside it, where an
 * editor shows it. Null: nothing could be brought back, and the entry stays in the stash.
 */
async function bringBackWhatFits(handle: CheckoutHandle, entry: string): Promise<BroughtBack | null> {
  /** The commit on which the changes were made. */
  const base = `${entry}^1`
  const author = await identity(handle)
  const makeCommit = async (tree: string, ...parents: string[]) => {
    const parentArgs = parents.flatMap(parent => ['-p', parent])
    const args = [...author, 'commit-tree', tree, ...parentArgs, '-m', 'what fits']
    return (await must(handle, args)).trim()
  }

  // Which files would conflict? The commit that is checked out now is taken as a child of `base`, so that git compares both
  // sides with that.
  const merged = await tryMerge(handle, await makeCommit('HEAD^{tree}', base), entry)
  if (!merged) return null
  const changedPaths = await differing(handle, base, entry)
  // Somebody may be saving these in this moment.
  const busy = new Set((await changedFiles(handle)).map(({ path }) => path))
  const conflicts = new Set(merged.conflicts)
  const unfitting = changedPaths.filter(path => conflicts.has(path) || busy.has(path))
  // Everything fits, so something else has kept the entry from being applied.
  if (!unfitting.length) return null

  // The changes that fit become an entry of their own: there, each other file is as it was before the user changed it.
  const baseFiles = await filesOfTree(handle, base)
  const entryFiles = await filesOfTree(handle, entry)
  const fittingTree = await inOwnIndex(handle, async index => {
    await must(index, ['read-tree', entry])
    const lines = unfitting.map(path => indexLine(baseFiles, path, entry.length))
    await must(index, ['update-index', '-z', '--index-info'], { input: `${lines.join('\0')}\0` })
    return writeTree(index)
  })
  if (unfitting.length < changedPaths.length) {
    // The second parent of a stash entry has what was staged: here nothing.
    const nothingStaged = await makeCommit(`${base}^{tree}`, base)
    const fittingEntry = await makeCommit(fittingTree, base, nothingStaged)
    await storeEntry(handle, 'what fits', fittingEntry)
    if (!(await unstash(handle, fittingEntry))) {
      await dropEntry(handle, fittingEntry)
      return null
    }
  }

  // Of the other files, the user's versions are placed beside them. Those that the user has deleted have none.
  const versions = unfitting.filter(path => entryFiles.has(path))
  const copies = join(handle.gitDir, 'plovin', 'beside-changed')
  await inOwnIndex(handle, async index => {
    await must(index, ['read-tree', entry])
    const args = ['checkout-index', `--prefix=${copies}/`, '-z', '--stdin']
    await must(index, args, { input: versions.join('\0') })
  })
  const brought: BroughtBack = { beside: [], inStash: [] }
  for (const path of versions) {
    const isPlaced = await placeNextTo(handle, join(copies, path), path)
    if (isPlaced) brought.beside.push(path)
    else brought.inStash.push(path)
  }
  await rm(copies, { recursive: true, force: true })
  if (!brought.inStash.length) await dropEntry(handle, entry)
  return brought
}

/** Names the stash entry that has to be brought back, for the next start when the application is killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'stashed')

/** Null: everything is back. */
async function markEntry(handle: CheckoutHandle, entry: string | null): Promise<void> {
  if (!entry) return rm(markFile(handle), { force: true })
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), entry)
}

/**
 * Brings back what a killed process had stashed. It stays in the stash when there are newer changes in the folder, or
 * when the user has applied the entry themselves and is resolving its conflicts.
 */
export async function recoverChanges(handle: CheckoutHandle): Promise<void> {
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return
  const isStashed = entry && (await entryName(handle, entry)) !== null
  // Not in the stash: the changes hadn't left the folder yet, or are back. Git deletes such a commit after some weeks.
  if (entry && !isStashed && (await sha(handle, entry))) await unstageNew(handle, entry)
  if (isStashed && (await clearHalfway(handle, entry))) await unstash(handle, entry)
  await markEntry(handle, null)
}

/**
 * Clears files that the killed process had only moved by half, out of the folder or back. They are as in the entry.
 * False when there are other changes.
 */
async function clearHalfway(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const changed = (await changedFiles(handle)).filter(file => !file.untracked)
  if (!changed.length) return true
  if ((await unmergedPaths(handle)).length) return false
  const list = await must(handle, ['diff', '--name-only', '--no-renames', '-z', entry])
  const differentFromEntry = new Set(list.split('\0'))
  if (changed.some(file => differentFromEntry.has(file.path))) return false
  await must(handle, ['add', '--update'])
  return (await git(handle, ['reset', '--merge', '--quiet'])).code === 0
}

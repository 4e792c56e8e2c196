// Moves local changes into an entry of the user's git stash, and brings them back. Files that git ignores stay where they
// are, and so do those with keys in them.

import { addPossible } from './add'
import { addIgnored } from './add-ignored'
import { type CheckoutHandle, git, gitOrThrow, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { identity } from './identity'
import { asInput, PATHS_FROM_INPUT } from './pathspec'
import { removeFromIndex, unstage } from './unstage'
import { whyFailed } from './why'

const LONG_TIMEOUT = { timeoutMs: WORK_TREE_TIMEOUT_MS }

/** Then whoever saves all the time, like a server its log, keeps those files in the folder. */
const TRIES_WITH_ALL = 2
const TRIES = 5

const SAVED_SINCE = /not uptodate/
/** Git has looked before it wrote anything. */
const NOTHING_CHANGED = /not uptodate|would be (?:overwritten|removed)|would lose untracked/

const LIST_DELETED = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z']

/**
 * Gives the entry’s commit, null when there was nothing to move. A merge that is under way is given up with it.
 * `before` hears of the entry while everything is still in place.
 */
export async function stash(
  handle: CheckoutHandle,
  label: string,
  onEntry: (entry: string) => Promise<unknown> = async () => {},
): Promise<string | null> {
  // Git's own command fails after "git add --intent-to-add", and takes the files with keys along.
  const index = await git(handle, ['write-tree'])
  const busy: string[] = []
  for (let tries = 1; ; tries++) {
    const { staged } = await addPossible(handle)
    const leave = staged.filter(path => busy.includes(path))
    await unstage(handle, leave)
    let entry: string | null = null
    if (staged.length > leave.length) {
      // They come back with the last commit.
      await addIgnored(handle, splitPaths(await gitOrThrow(handle, LIST_DELETED)))
      const all = (await gitOrThrow(handle, ['write-tree'])).trim()
      entry = await makeEntry(handle, label, all, index.code === 0 ? index.stdout.trim() : all)
      await onEntry(entry)
      await storeEntry(handle, label, entry)
    }
    // Unlike "--hard", it does nothing when something has been saved since.
    const cleared = await git(handle, ['reset', '--merge', '--quiet'], LONG_TIMEOUT)
    if (cleared.code === 0) return entry
    if (tries >= TRIES_WITH_ALL) {
      busy.push(...splitPaths(await gitOrThrow(handle, ['diff', '--name-only', '--no-renames', '-z'])))
    }
    const isUntouched = NOTHING_CHANGED.test(cleared.stderr)
    const isWhole = isUntouched || (await undoHalf(handle))
    if (entry) await undoEntry(handle, entry, isWhole)
    // A deleted file may be there again: the next look finds it.
    if (!SAVED_SINCE.test(cleared.stderr) && (!isUntouched || tries === TRIES)) {
      throw new GitError(immovable(handle, whyFailed(cleared), isWhole))
    }
    if (tries === TRIES) {
      throw new GitError(
        `Files in ${handle.display} are being changed all the time. Stop the program that does it, then retry.`,
      )
    }
  }
}

const splitPaths = (paths: string): string[] => paths.split('\0').filter(Boolean)

/** A filter that fails, say, ends git when some files are out of the folder already. False when not all of them come back. */
async function undoHalf(handle: CheckoutHandle): Promise<boolean> {
  const changed = async (...since: string[]) =>
    splitPaths(await gitOrThrow(handle, ['diff', '--name-only', '--no-renames', '-z', ...since]))
  const stillThere = new Set(await changed('--diff-filter=d', 'HEAD'))
  const moved = (await changed()).filter(path => !stillThere.has(path))
  const restore = async (paths: string[]) => {
    const args = ['restore', '--worktree', ...PATHS_FROM_INPUT]
    return (await git(handle, args, { input: asInput(paths), ...LONG_TIMEOUT })).code === 0
  }
  if (!moved.length || (await restore(moved))) return true
  let isWhole = true
  for (const path of moved) {
    if (!(await restore([path]))) isWhole = false
  }
  return isWhole
}

const immovable = ({ display }: CheckoutHandle, reason: string, isWhole: boolean): string =>
  `Git can’t move the local changes in ${display} (${reason}). ${isWhole ? 'Commit them, then retry.' : 'What is missing there now is kept in git stash.'}`

async function undoEntry(handle: CheckoutHandle, entry: string, isWhole: boolean): Promise<void> {
  if (isWhole) await dropEntry(handle, entry)
  // What was staged may be another version than the folder's.
  await gitOrThrow(handle, ['reset', '--quiet', `${entry}^2`, '--', '.'])
}

const textOf = (label: string) => `plovin: ${label}`

/** A commit in the form that git gives its entries: the work tree's files, and behind them those that were staged. */
export async function makeEntry(
  handle: CheckoutHandle,
  label: string,
  files: string,
  staged: string,
): Promise<string> {
  const author = await identity(handle)
  const record = async (tree: string, ...parents: string[]) => {
    const from = ['HEAD', ...parents].flatMap(parent => ['-p', parent])
    return (await gitOrThrow(handle, [...author, 'commit-tree', tree, ...from, '-m', textOf(label)])).trim()
  }
  return record(files, await record(staged))
}

export async function storeEntry(handle: CheckoutHandle, label: string, entry: string): Promise<void> {
  await gitOrThrow(handle, [...(await identity(handle)), 'stash', 'store', '--message', textOf(label), entry])
}

/** The newest first: each one's commit, and what git calls it. */
export const stashEntries = async (handle: CheckoutHandle): Promise<string[]> =>
  (await gitOrThrow(handle, ['stash', 'list', '--format=%H %gs'])).split('\n').filter(Boolean)

/** Stores again what is gone of these: an agent that throws away what it has stashed takes the newest one, whoever has made it. */
export async function restoreLostEntries(
  handle: CheckoutHandle,
  entriesBefore: readonly string[],
): Promise<void> {
  const commitsNow = new Set((await stashEntries(handle)).map(entry => entry.split(' ', 1)[0]))
  for (const entry of entriesBefore.toReversed()) {
    const [commit = '', ...words] = entry.split(' ')
    if (!commitsNow.has(commit)) await git(handle, ['stash', 'store', '--message', words.join(' '), commit])
  }
}

export async function dropEntry(handle: CheckoutHandle, entry: string): Promise<void> {
  const name = await entryName(handle, entry)
  if (name) await gitOrThrow(handle, ['stash', 'drop', '--quiet', name])
}

/**
 * False when the changes don't apply on what is checked out now, or on what somebody has saved there meanwhile: then the entry
 * stays, and the work tree is as before.
 */
export async function unstash(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const name = await entryName(handle, entry)
  if (!name || !(await applies(handle, entry))) return false
  // What was staged stays staged where that is possible.
  for (const staged of [['--index'], []]) {
    if ((await git(handle, ['stash', 'pop', '--quiet', ...staged, name], LONG_TIMEOUT)).code === 0) {
      await unstageNew(handle, entry)
      return true
    }
    // What a git left that can't tell beforehand. Nothing that was saved meanwhile goes with it.
    await git(handle, ['reset', '--merge', '--quiet'], LONG_TIMEOUT)
  }
  return false
}

/** Tried beside the folder: there, conflicts could only be taken back with what is being saved in that moment. */
async function applies(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const commit = ['commit-tree', 'HEAD^{tree}', '-p', `${entry}^1`, '-m', 'now']
  const currentCommit = (await gitOrThrow(handle, [...(await identity(handle)), ...commit])).trim()
  const { code } = await git(handle, ['merge-tree', '--write-tree', '--no-messages', currentCommit, entry])
  // 1 stands for conflicts; everything above for a git that can't do this.
  return code !== 1
}

/** Git takes a new file for staged, and one for tracked that was in the index no more. */
export async function unstageNew(handle: CheckoutHandle, entry: string): Promise<void> {
  const addedSince = async (from: string) => {
    const args = ['diff-tree', '-r', '--name-only', '--no-renames', '--diff-filter=A', '-z', from, entry]
    return splitPaths(await gitOrThrow(handle, args))
  }
  const unstaged = await addedSince(`${entry}^2`)
  if (!unstaged.length) return
  const unknown = new Set(await addedSince(`${entry}^1`))
  await unstage(
    handle,
    unstaged.filter(path => unknown.has(path)),
  )
  await removeFromIndex(
    handle,
    unstaged.filter(path => !unknown.has(path)),
  )
}

/** The user may have stashed something of their own meanwhile. */
export async function entryName(handle: CheckoutHandle, entry: string): Promise<string | null> {
  const at = (await gitOrThrow(handle, ['stash', 'list', '--format=%H'])).split('\n').indexOf(entry)
  return at < 0 ? null : `stash@{${at}}`
}

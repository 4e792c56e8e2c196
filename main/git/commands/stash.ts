// Moves local changes into an entry of the user's git stash, and brings them back. Files that git ignores and files
// with keys stay in the folder.

import { addPossible } from './add'
import { addIgnored } from './add-ignored'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { identity } from './identity'
import { asInput, PATHS_FROM_INPUT } from './pathspec'
import { removeFromIndex, unstage } from './unstage'
import { why } from './why'

const LONG_TIMEOUT = { timeoutMs: WORK_TREE_TIMEOUT_MS }

/** After so many tries, files that a program saves all the time, as a server its log, are left in the folder. */
const TRIES_WITH_ALL = 2
const MOST_TRIES = 5

/** Somebody has saved a file after git had looked at it. */
const SAVED_SINCE = /not uptodate/
/** Git has refused before it changed any file. */
const NOTHING_CHANGED = /not uptodate|would be (?:overwritten|removed)|would lose untracked/

const LIST_DELETED = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z']

/**
 * Moves all local changes into a stash entry and gives its commit, or null when there was nothing to move. A merge that is
 * under way is given up. `onEntry` is told of the entry while the changes are still in the folder.
 */
export async function stash(
  handle: CheckoutHandle,
  label: string,
  onEntry: (entry: string) => Promise<unknown> = async () => {},
): Promise<string | null> {
  // `git stash` isn't used: it fails after "git add --intent-to-add", and takes files with keys along.
  const index = await git(handle, ['write-tree'])
  const stagedBefore = index.code === 0 ? index.stdout.trim() : null
  /** Files that are being saved all the time. */
  const busy: string[] = []
  for (let tries = 1; ; tries++) {
    const { staged } = await addPossible(handle)
    const stayingPaths = staged.filter(path => busy.includes(path))
    await unstage(handle, stayingPaths)

    let entry: string | null = null
    if (staged.length > stayingPaths.length) {
      // Clearing the folder brings deleted files back. What lies in their places now would be overwritten.
      await addIgnored(handle, splitPaths(await must(handle, LIST_DELETED)))
      const all = (await must(handle, ['write-tree'])).trim()
      entry = await makeEntry(handle, label, all, stagedBefore ?? all)
      await onEntry(entry)
      await storeEntry(handle, label, entry)
    }

    // Unlike `--hard`, `--merge` refuses when somebody has saved a file since.
    const cleared = await git(handle, ['reset', '--merge', '--quiet'], LONG_TIMEOUT)
    if (cleared.code === 0) return entry

    // The folder couldn't be cleared. Everything goes back, and it is tried again where that may help.
    if (tries >= TRIES_WITH_ALL) {
      busy.push(...splitPaths(await must(handle, ['diff', '--name-only', '--no-renames', '-z'])))
    }
    const isUntouched = NOTHING_CHANGED.test(cleared.stderr)
    const isWhole = isUntouched || (await undoHalf(handle))
    if (entry) await undoEntry(handle, entry, isWhole)
    const isLastTry = tries === MOST_TRIES
    // Also tried again when a new file is in the way, as a deleted one that somebody has made again.
    if (!SAVED_SINCE.test(cleared.stderr) && (!isUntouched || isLastTry)) {
      throw new GitError(immovable(handle, why(cleared), isWhole))
    }
    if (isLastTry) {
      throw new GitError(
        `Files in ${handle.display} are being changed all the time. Stop the program that does it, then retry.`,
      )
    }
  }
}

const splitPaths = (paths: string): string[] => paths.split('\0').filter(Boolean)

/**
 * Brings files back that git had removed before it failed, as it does when one of the repository's filters fails. False when
 * some can't be brought back.
 */
async function undoHalf(handle: CheckoutHandle): Promise<boolean> {
  const changed = async (...since: string[]) =>
    splitPaths(await must(handle, ['diff', '--name-only', '--no-renames', '-z', ...since]))
  // The index has the changes that were to be moved. Where the folder differs from it, git has cleared the file, or
  // somebody has saved it meanwhile: then it also differs from the last commit, and stays as it is.
  const stillChanged = new Set(await changed('--diff-filter=d', 'HEAD'))
  const clearedPaths = (await changed()).filter(path => !stillChanged.has(path))

  const restore = async (paths: string[]) => {
    const args = ['restore', '--worktree', ...PATHS_FROM_INPUT]
    return (await git(handle, args, { input: asInput(paths), ...LONG_TIMEOUT })).code === 0
  }
  if (!clearedPaths.length || (await restore(clearedPaths))) return true

  // One file that can't be restored holds up all others, so each is tried by itself.
  let isWhole = true
  for (const path of clearedPaths) {
    if (!(await restore([path]))) isWhole = false
  }
  return isWhole
}

/** The sentence for the user when the changes can't be stashed. */
function immovable({ display }: CheckoutHandle, reason: string, isWhole: boolean): string {
  const advice = isWhole ? 'Commit them, then retry.' : 'What is missing there now is kept in git stash.'
  return `Git can’t move the local changes in ${display} (${reason}). ${advice}`
}

/** Drops the entry, unless it has files that the folder lacks now, and stages again what was staged before. */
async function undoEntry(handle: CheckoutHandle, entry: string, isWhole: boolean): Promise<void> {
  if (isWhole) await dropEntry(handle, entry)
  await must(handle, ['reset', '--quiet', `${entry}^2`, '--', '.'])
}

/** The message of an entry, by which users find it in their stash. */
const textOf = (label: string) => `plovin: ${label}`

/**
 * Makes a commit in the form of a stash entry: the folder's files, and as its second parent the staged ones. `files` and
 * `staged` are trees. The entry isn't in the stash yet: `storeEntry` puts it there.
 */
export async function makeEntry(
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

export async function storeEntry(handle: CheckoutHandle, label: string, entry: string): Promise<void> {
  await must(handle, [...(await identity(handle)), 'stash', 'store', '--message', textOf(label), entry])
}

/** The entries of the stash, the newest first, each as its commit and its label: "1a2b… On main: …" */
export const stashEntries = async (handle: CheckoutHandle): Promise<string[]> =>
  (await must(handle, ['stash', 'list', '--format=%H %gs'])).split('\n').filter(Boolean)

/** Whether the application has made the entry, and not the user. */
export const isOwnEntry = (entry: string): boolean =>
  entry.slice(entry.indexOf(' ') + 1).startsWith(textOf(''))

/** Stores entries again that are gone. An agent may drop the newest one as its own, when the user has made it. */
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
  if (name) await must(handle, ['stash', 'drop', '--quiet', name])
}

/**
 * Brings the changes of an entry back and drops it. False when they conflict with what is checked out now, or with what
 * somebody has saved meanwhile: then the entry stays, and the folder is as before.
 */
export async function unstash(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const name = await entryName(handle, entry)
  if (!name || !(await applies(handle, entry))) return false
  // First with `--index`, which stages again what was staged. That isn't always possible.
  for (const staged of [['--index'], []]) {
    if ((await git(handle, ['stash', 'pop', '--quiet', ...staged, name], LONG_TIMEOUT)).code === 0) {
      await unstageNew(handle, entry)
      return true
    }
    // Removes what git has left of the failed try, but nothing that somebody has saved meanwhile.
    await git(handle, ['reset', '--merge', '--quiet'], LONG_TIMEOUT)
  }
  return false
}

/** Whether the entry applies without conflicts. Tried without touching the folder, where somebody may be saving files. */
async function applies(handle: CheckoutHandle, entry: string): Promise<boolean> {
  const commit = ['commit-tree', 'HEAD^{tree}', '-p', `${entry}^1`, '-m', 'now']
  const currentCommit = (await must(handle, [...(await identity(handle)), ...commit])).trim()
  const { code } = await git(handle, ['merge-tree', '--write-tree', '--no-messages', currentCommit, entry])
  // 1 stands for conflicts, everything above for a git that can't try merges.
  return code !== 1
}

/**
 * After an entry was applied, git has its new files staged. This makes them as they were: untracked, or, where the user
 * had taken a committed file out of the index, out of it again.
 */
export async function unstageNew(handle: CheckoutHandle, entry: string): Promise<void> {
  const addedSince = async (from: string) => {
    const args = ['diff-tree', '-r', '--name-only', '--no-renames', '--diff-filter=A', '-z', from, entry]
    return splitPaths(await must(handle, args))
  }
  const newSinceStaging = await addedSince(`${entry}^2`)
  if (!newSinceStaging.length) return
  const newSinceCommit = new Set(await addedSince(`${entry}^1`))
  await unstage(
    handle,
    newSinceStaging.filter(path => newSinceCommit.has(path)),
  )
  await removeFromIndex(
    handle,
    newSinceStaging.filter(path => !newSinceCommit.has(path)),
  )
}

/** What git calls the entry now, as "stash@{0}". Null: it isn't in the stash anymore. */
export async function entryName(handle: CheckoutHandle, entry: string): Promise<string | null> {
  const commits = (await must(handle, ['stash', 'list', '--format=%H'])).split('\n')
  const position = commits.indexOf(entry)
  return position < 0 ? null : `stash@{${position}}`
}

// Keeps the user's index up to date when a commit is made with another one. Else git takes the new commit's files for staged
// changes that undo them, and the user's next commit would do that.

import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { isUnreadable, quotedNames } from '../commands/byte-names'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { sha } from '../commands/sha'
import { changedPaths, filesOfTree, indexLine } from './own-index'

/** Names the last commit before the one that is being made, for the next start when the application is killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'committing')

/** Runs `makeCommit`. The files of its commit are then in the user's index, which keeps whatever else is staged there. */
export async function withUsersIndex<T>(handle: CheckoutHandle, makeCommit: () => Promise<T>): Promise<T> {
  const before = (await sha(handle, 'HEAD')) ?? ''
  await mkdir(dirname(markFile(handle)), { recursive: true })
  replaceFile(markFile(handle), before)
  try {
    return await makeCommit()
  } finally {
    if ((await sha(handle, 'HEAD')) === before) await rm(markFile(handle), { force: true })
    else await updateUsersIndex(handle)
  }
}

/** Also does what a killed process has left undone. */
export async function updateUsersIndex(handle: CheckoutHandle): Promise<void> {
  const before = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (before === null) return
  // After a kill, git may still be making the commit: the repository's own checks can take minutes.
  if ((await sha(handle, 'HEAD')) === before) return
  // When the user has gone on since with a commit or on another branch, nothing is left to do.
  if (before && (await sha(handle, 'HEAD^')) === before) {
    const committed = await filesOfTree(handle, 'HEAD')
    const changed = changedPaths(await filesOfTree(handle, before), committed)
    // Sorted, deletions come first: a folder may have taken the place of a file.
    const lines = changed
      .filter(path => !isUnreadable(path))
      .map(path => indexLine(committed, path, before.length))
      .toSorted()
    const options = { input: lines.map(line => `${line}\0`).join(''), timeoutMs: WORK_TREE_TIMEOUT_MS }
    const { code } = await git(handle, ['update-index', '-z', '--index-info'], options)
    // Another program has the index to itself, as a "git commit" whose message is being written. The next job tries again.
    if (code !== 0) return
    const names = await quotedNames(handle, ['diff', '--name-only', '--no-renames', before, 'HEAD'], changed)
    if (names.length) {
      await must(handle, ['reset', '--quiet', '--pathspec-from-file=-'], { input: names.join('\n') })
    }
    // Git answers with an error when there are other changes.
    await git(handle, ['update-index', '-q', '--refresh'], { timeoutMs: WORK_TREE_TIMEOUT_MS })
  }
  await rm(markFile(handle), { force: true })
}

// Git begins no merge while something is staged. So what the user has staged is kept beside the index until the merge is over.

import { type CheckoutHandle, must } from '../commands/git'
import { identity } from '../commands/identity'
import { sha } from '../commands/sha'
import { unstage } from '../commands/unstage'
import { changedPaths, filesOfTree, indexLine, writeTree } from './own-index'

/** The index as it was, as a child of the commit that was checked out. It outlives a killed application. */
const STAGED_REF = 'refs/worktree/plovin-staged'

/** Unstages everything. The files stay in the folder as they are. */
export async function setStagedAside(handle: CheckoutHandle): Promise<void> {
  const names = await must(handle, ['diff', '--cached', '--name-only', '--no-renames', '-z'])
  const staged = names.split('\0').filter(Boolean)
  if (!staged.length) return
  const args = ['commit-tree', await writeTree(handle), '-p', 'HEAD', '-m', 'what was staged']
  const commit = (await must(handle, [...(await identity(handle)), ...args])).trim()
  await must(handle, ['update-ref', STAGED_REF, commit])
  await unstage(handle, staged)
}

/** Stages it all again, but for files that were committed meanwhile. */
export async function bringStagedBack(handle: CheckoutHandle): Promise<void> {
  const commit = await sha(handle, STAGED_REF)
  if (!commit) return
  const before = await filesOfTree(handle, `${commit}^`)
  const staged = await filesOfTree(handle, commit)
  const current = await filesOfTree(handle, 'HEAD')
  const paths = changedPaths(before, staged).filter(path => current.get(path) === before.get(path))
  // Sorted, deletions come first: a folder may have taken the place of a file.
  const lines = paths.map(path => `${indexLine(staged, path, commit.length)}\0`).toSorted()
  await must(handle, ['update-index', '-z', '--index-info'], { input: lines.join('') })
  await must(handle, ['update-ref', '-d', STAGED_REF])
}

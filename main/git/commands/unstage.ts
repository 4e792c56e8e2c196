import { type CheckoutHandle, gitOrThrow, WORK_TREE_TIMEOUT_MS } from './git'
import { asInput, PATHS_FROM_INPUT } from './pathspec'

const LIST_ADDED = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=A', '-z']

/** The next commit gets these files as the last one has them. */
export async function unstage(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  // Git's "reset" compares each path with each file. New ones may be a whole "node_modules", and that takes minutes.
  const added = new Set((await gitOrThrow(handle, LIST_ADDED)).split('\0'))
  await removeFromIndex(
    handle,
    paths.filter(path => added.has(path)),
  )
  const input = asInput(paths.filter(path => !added.has(path)))
  if (!input) return
  const args = ['reset', '--quiet', ...PATHS_FROM_INPUT]
  await gitOrThrow(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
}

/** The next commit goes without these files, which stay in the folder. */
export async function removeFromIndex(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  const args = ['update-index', '--force-remove', '-z', '--stdin']
  await gitOrThrow(handle, args, { input: paths.join('\0'), timeoutMs: WORK_TREE_TIMEOUT_MS })
}

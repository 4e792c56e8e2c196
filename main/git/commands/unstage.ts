import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { asInput, PATHS_FROM_INPUT } from './pathspec'

const LIST_ADDED = ['diff', '--cached', '--name-only', '--no-renames', '--diff-filter=A', '-z']

/** Stages these files as the last commit has them. Their content in the folder stays. */
export async function unstage(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  // `git reset` compares each path with each file, which takes minutes for a new "node_modules": new files go another way.
  const added = new Set((await must(handle, LIST_ADDED)).split('\0'))
  await removeFromIndex(
    handle,
    paths.filter(path => added.has(path)),
  )

  const input = asInput(paths.filter(path => !added.has(path)))
  if (!input) return
  const args = ['reset', '--quiet', ...PATHS_FROM_INPUT]
  await must(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
}

/** Takes these files out of the next commit. They stay in the folder. */
export async function removeFromIndex(handle: CheckoutHandle, paths: readonly string[]): Promise<void> {
  if (!paths.length) return
  const args = ['update-index', '--force-remove', '-z', '--stdin']
  await must(handle, args, { input: paths.join('\0'), timeoutMs: WORK_TREE_TIMEOUT_MS })
}

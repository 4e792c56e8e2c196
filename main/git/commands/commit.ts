import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { identity } from './identity'
import { asInput, PATHS_FROM_INPUT } from './pathspec'
import { sha } from './sha'

/** Commits what is staged, or only these paths, and gives the new commit. */
export async function commit(handle: CheckoutHandle, text: string, paths: string[] = []): Promise<string> {
  const messageAndPaths = paths.length ? ['-m', text, '--only', ...PATHS_FROM_INPUT] : ['--file', '-']
  const input = paths.length ? asInput(paths) : text
  const args = [...(await identity(handle)), 'commit', '--quiet', ...messageAndPaths]
  await must(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
  return (await sha(handle, 'HEAD')) ?? ''
}

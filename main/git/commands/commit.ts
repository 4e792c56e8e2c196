import { type CheckoutHandle, must, WORK_TREE_TIMEOUT_MS } from './git'
import { identity } from './identity'
import { only } from './pathspec'
import { sha } from './sha'

/** Commits what is staged, or these paths alone, and gives the new commit. */
export async function commit(handle: CheckoutHandle, text: string, paths: string[] = []): Promise<string> {
  const alone = paths.length ? ['--only', ...only(paths)] : []
  const args = [...(await identity(handle)), 'commit', '--quiet', '--file', '-', ...alone]
  await must(handle, args, { input: text, timeoutMs: WORK_TREE_TIMEOUT_MS })
  return (await sha(handle, 'HEAD')) ?? ''
}

import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { ChildRunResult } from '../../core/process'
import { namingAmended } from './amended'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from './git'
import { GitError } from './git-error'
import { identity } from './identity'
import { asInput, PATHS_FROM_INPUT } from './pathspec'
import { sha } from './sha'
import { why } from './why'

/** Commits what is staged, or only these paths, and gives the new commit. */
export async function commit(handle: CheckoutHandle, text: string, paths: string[] = []): Promise<string> {
  const message = await namingAmended(handle, text)
  const messageAndPaths = paths.length ? ['-m', message, '--only', ...PATHS_FROM_INPUT] : ['--file', '-']
  const input = paths.length ? asInput(paths) : message
  const args = [...(await identity(handle)), 'commit', '--quiet', ...messageAndPaths]
  const result = await git(handle, args, { input, timeoutMs: WORK_TREE_TIMEOUT_MS })
  if (result.code !== 0) {
    const hook = await refusingHook(handle, result)
    throw new GitError(
      hook
        ? `The repository’s own check (${hook}) has refused the commit: ${why(result)}. Mend that in ${handle.display}, then retry.`
        : why(result),
    )
  }
  return (await sha(handle, 'HEAD')) ?? ''
}

/** Programs of the repository that may refuse a commit, in the order in which git asks them. */
const HOOKS = ['pre-commit', 'prepare-commit-msg', 'commit-msg']

/** The hook that has refused a commit. Null: git itself couldn't make it. */
async function refusingHook(
  handle: CheckoutHandle,
  { code, stdout }: ChildRunResult,
): Promise<string | null> {
  // Git's own failures end with 128, but for a commit without changes.
  if (code !== 1 || /nothing (?:added )?to commit|no changes added/i.test(stdout)) return null
  const { values } = await handle.settings()
  const folder = values.get('core.hookspath')?.at(-1) ?? join(handle.commonDir, 'hooks')
  for (const name of HOOKS) {
    const isProgram = access(resolve(handle.dir, folder, name), constants.X_OK).then(
      () => true,
      () => false,
    )
    if (await isProgram) return name
  }
  return null
}

// The one way to run git in a checkout.

import type { ChildRunResult } from '../../core/process'
import { type CheckoutHandle, execute, type GitOptions } from './execute'
import { GitError } from './git-error'
import { executeWithRemote, talksToRemote } from './remote'
import { why } from './why'

export type { CheckoutHandle } from './execute'

/**
 * For commands that write the work tree or run hooks. It is long, since stopping them halfway leaves files of two
 * states.
 */
export const WORK_TREE_TIMEOUT_MS = 600_000

/** Runs a git command. A failure is in the result: nothing is thrown. */
export function git(handle: CheckoutHandle, args: string[], options?: GitOptions): Promise<ChildRunResult> {
  return talksToRemote(args) ? executeWithRemote(handle, args, options) : execute(handle, args, options)
}

/**
 * Asks git something, and gives its output. Null is git's "no" (exit code 1). Throws when git fails: taken for a "no", a
 * failure could have files overwritten. `no` matches errors that mean "no" as well, as for a branch that doesn't exist.
 */
export async function askGit(
  handle: CheckoutHandle,
  args: string[],
  no?: RegExp,
  options?: GitOptions,
): Promise<string | null> {
  const result = await git(handle, args, options)
  if (result.code === 0) return result.stdout
  if (result.code === 1 || no?.test(result.stderr)) return null
  throw new GitError(why(result))
}

/** Runs a git command that has to succeed, and gives its output. */
export async function must(handle: CheckoutHandle, args: string[], options?: GitOptions): Promise<string> {
  const result = await git(handle, args, options)
  if (result.code !== 0) throw new GitError(why(result))
  return result.stdout
}

// The one way to run git in a checkout.

import type { ChildRunResult } from '../../core/process'
import { type CheckoutHandle, execute, type GitOptions } from './execute'
import { GitError } from './git-error'
import { executeWithRemote, talksToRemote } from './remote'
import { whyFailed } from './why'

export type { CheckoutHandle } from './execute'

/** For what writes the work tree or runs the repository's hooks: stopped halfway, it leaves a mixture behind. */
export const WORK_TREE_TIMEOUT_MS = 600_000

export const git = (handle: CheckoutHandle, args: string[], options?: GitOptions): Promise<ChildRunResult> =>
  (talksToRemote(args) ? executeWithRemote : execute)(handle, args, options)

/**
 * For a question: null is git's "no". A git that fails doesn't say no, and who takes it for one overwrites what is there.
 * `no` is what else git says to a question after something that doesn't exist.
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
  throw new GitError(whyFailed(result))
}

/** For a command that has to succeed. */
export async function gitOrThrow(
  handle: CheckoutHandle,
  args: string[],
  options?: GitOptions,
): Promise<string> {
  const result = await git(handle, args, options)
  if (result.code !== 0) throw new GitError(whyFailed(result))
  return result.stdout
}

// The one way to run git in a checkout.

import { setTimeout as wait } from 'node:timers/promises'
import type { Env } from '../../core/platform'
import { type ChildRunResult, run } from '../../core/process'
import { removeDeadLock } from './dead-lock'
import { GitError } from './git-error'
import { LOCKED, why } from './why'

/** An opened checkout. Made anew for each job, so that a change of remote, account or key counts at once. */
export interface CheckoutHandle {
  /** The git program. */
  bin: string
  dir: string
  display: string
  /** The repository's own folder: ".git", or wherever that points to. */
  gitDir: string
  env: Env
  /** "owner/name" of a repository on GitHub. */
  github: string | null
  /** Only some of the repository's files are in the work tree. */
  sparse?: boolean
}

export interface GitOptions {
  timeoutMs?: number
  input?: string
  env?: Env
}

const TIMEOUT_MS = 30_000

/** For what writes the work tree or runs the repository's hooks: stopped halfway, it leaves a mixture behind. */
export const WORK_TREE_TIMEOUT_MS = 600_000

/** An editor or a terminal holds the repository's lock for moments only. */
const LOCK_WAITS_MS = [100, 300, 1000, 2000]

export async function git(
  { bin, dir, env }: CheckoutHandle,
  args: string[],
  options: GitOptions = {},
): Promise<ChildRunResult> {
  const attempt = () =>
    run(bin, ['-C', dir, ...args], {
      env: { ...env, ...options.env },
      input: options.input,
      timeoutMs: options.timeoutMs ?? TIMEOUT_MS,
      windowsHide: true,
    })
  let result = await attempt()
  for (const ms of LOCK_WAITS_MS) {
    if (result.code === 0 || !LOCKED.test(result.stderr)) break
    await wait(ms)
    result = await attempt()
  }
  const lock = result.code === 0 ? null : LOCKED.exec(result.stderr)?.[1]
  return lock && (await removeDeadLock(lock)) ? attempt() : result
}

/**
 * For a question: null is git's "no". A git that fails doesn't say no, and who takes it for one overwrites what is there.
 * `no` is what else git says to a question after something that doesn't exist.
 */
export async function ask(handle: CheckoutHandle, args: string[], no?: RegExp): Promise<string | null> {
  const result = await git(handle, args)
  if (result.code === 0) return result.stdout
  if (result.code === 1 || no?.test(result.stderr)) return null
  throw new GitError(why(result))
}

/** For a command that has to succeed. */
export async function must(handle: CheckoutHandle, args: string[], options?: GitOptions): Promise<string> {
  const result = await git(handle, args, options)
  if (result.code !== 0) throw new GitError(why(result))
  return result.stdout
}

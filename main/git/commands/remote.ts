// Runs the git commands that talk to the remote. Only they get the user's token, so no hook runs with them, nor any program
// that the repository's settings name: those could read the token and send it anywhere.

import type { ChildRunResult } from '../../core/process'
import { withSettings } from '../token-env'
import { type CheckoutHandle, execute, type GitOptions } from './execute'

const REMOTE_COMMANDS = new Set(['fetch', 'push', 'ls-remote', 'lfs', 'submodule'])

/** With "." in place of the remote, a command works on the repository itself. */
export const talksToRemote = (args: readonly string[]): boolean =>
  REMOTE_COMMANDS.has(args[0] ?? '') && !args.includes('.')

/** Overrides the repository's settings that name a program. */
export const WITHOUT_PROGRAMS: Record<string, string> = {
  'core.hooksPath': '/dev/null',
  'core.fsmonitor': 'false',
  'core.alternateRefsCommand': ':',
  // Git's tidying up goes on in the background and runs hooks. Commits start it as well, without the token.
  'maintenance.auto': 'false',
  'gc.auto': '0',
}

/**
 * Settings that could give the token away: they let another server pass for GitHub, or another program for git-lfs. They
 * can't be overridden, so git isn't started with them.
 */
const UNSAFE_SETTING = /^(?:http\..*ssl(?:verify|cainfo|capath)|lfs\..*standalonetransferagent|alias\.lfs)$/i

export async function executeWithRemote(
  handle: CheckoutHandle,
  args: string[],
  options?: GitOptions,
): Promise<ChildRunResult> {
  const unsafeSetting = Object.keys(handle.remote).length ? await findUnsafeSetting(handle) : null
  if (unsafeSetting) {
    return {
      code: null,
      stdout: '',
      timedOut: false,
      aborted: false,
      stderr: `fatal: ${unsafeSetting} in the repository’s own git settings could give your access to the remote away. Remove it from ${handle.display}/.git/config, then retry.`,
    }
  }
  const env = withSettings(handle.env, { ...WITHOUT_PROGRAMS, ...handle.remote })
  const handleWithRemote = { ...handle, env }
  const largeFilesPush = args[0] === 'push' ? await sendLargeFiles(handleWithRemote, args) : null
  return largeFilesPush && largeFilesPush.code !== 0
    ? largeFilesPush
    : execute(handleWithRemote, args, options)
}

async function findUnsafeSetting(handle: CheckoutHandle): Promise<string | null> {
  const { ownNames } = await handle.settings()
  return ownNames.find(name => UNSAFE_SETTING.test(name)) ?? null
}

// ── Large files ──────────────────────────────────────────────────────────────────────────────────────────────────

const LARGE_TIMEOUT_MS = 30 * 60_000

/** Whether the repository keeps large files beside git, with git-lfs. */
async function hasLargeFiles(handle: CheckoutHandle, revision: string): Promise<boolean> {
  if (!(await handle.settings()).values.has('filter.lfs.clean')) return false
  const files = ['--', ':(top,glob)**/.gitattributes']
  return (await execute(handle, ['grep', '--quiet', 'filter=lfs', revision, ...files])).code === 0
}

/**
 * Uploads the large files of the branches that are pushed. Git's own hook would do it, but hooks are off here, and without
 * the files nobody else could check the branch out. Gives what failed, else null.
 */
async function sendLargeFiles(handle: CheckoutHandle, args: string[]): Promise<ChildRunResult | null> {
  const revisions = args.flatMap(arg => /^\+?([^-:][^:]*):/.exec(arg)?.[1] ?? [])
  for (const revision of revisions) {
    if (!(await hasLargeFiles(handle, revision))) continue
    const largeFilesPush = await execute(handle, ['lfs', 'push', 'origin', revision], {
      timeoutMs: LARGE_TIMEOUT_MS,
    })
    if (largeFilesPush.code !== 0 && !/is not a git command/.test(largeFilesPush.stderr)) {
      return largeFilesPush
    }
  }
  return null
}

/**
 * Downloads the large files that a checkout of this revision needs. A failure is ignored: offline, some may be here
 * already.
 */
export async function bringLargeFiles(handle: CheckoutHandle, revision: string): Promise<void> {
  if (handle.sparse || !(await hasLargeFiles(handle, revision))) return
  await executeWithRemote(handle, ['lfs', 'fetch', 'origin', revision], { timeoutMs: LARGE_TIMEOUT_MS })
}

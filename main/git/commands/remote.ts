// What talks to the remote has the user's token, and it alone. So nothing of the repository's own runs meanwhile: a hook,
// or a program that its settings name, could read the token and send it anywhere.

import type { ChildRunResult } from '../../core/process'
import { withSettings } from '../token-env'
import { type CheckoutHandle, execute, type GitOptions } from './execute'

const REMOTE_COMMANDS = new Set(['fetch', 'push', 'ls-remote', 'lfs', 'submodule'])

/** "." stands for the repository itself. */
export const talksToRemote = (args: readonly string[]): boolean =>
  REMOTE_COMMANDS.has(args[0] ?? '') && !args.includes('.')

/** Each in place of the repository's own setting, which names a program. */
export const WITHOUT_PROGRAMS: Record<string, string> = {
  'core.hooksPath': '/dev/null',
  'core.fsmonitor': 'false',
  'core.alternateRefsCommand': ':',
  // Tidying up goes on in the background, with hooks of its own. Commits bring it too.
  'maintenance.auto': 'false',
  'gc.auto': '0',
}

/** With one of these, a server in between could pass for GitHub, or a program for git-lfs. None can be outweighed. */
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
  const { ownNames: own } = await handle.settings()
  return own.find(name => UNSAFE_SETTING.test(name)) ?? null
}

// ── Large files ──────────────────────────────────────────────────────────────────────────────────────────────────

/** Sending them may take as long as the files are large. */
const LARGE_TIMEOUT_MS = 30 * 60_000

/** Whether the repository keeps large files beside git, with git-lfs. */
async function hasLargeFiles(handle: CheckoutHandle, revision: string): Promise<boolean> {
  if (!(await handle.settings()).values.has('filter.lfs.clean')) return false
  const files = ['--', ':(top,glob)**/.gitattributes']
  return (await execute(handle, ['grep', '--quiet', 'filter=lfs', revision, ...files])).code === 0
}

/** The hook that would do it is off, and without them nobody else could check the branch out. Null: there are none. */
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

/** So that a checkout of this revision finds them here. Offline it finds those that are here already. */
export async function bringLargeFiles(handle: CheckoutHandle, revision: string): Promise<void> {
  if (handle.sparse || !(await hasLargeFiles(handle, revision))) return
  await executeWithRemote(handle, ['lfs', 'fetch', 'origin', revision], { timeoutMs: LARGE_TIMEOUT_MS })
}

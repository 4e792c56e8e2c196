// Starts git in a checkout, as it stands there, and waits while somebody else has the repository's lock.

import { readlink, rm, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Env } from '../../core/platform'
import { type ChildRunResult, isAlive, listProcesses, run } from '../../core/process'
import { noteDamage, tellsDamage } from './damage'
import type { Settings } from './settings'
import { lockIn } from './why'

/** An opened checkout. Made anew for each job, so that a change of remote, account or key counts at once. */
export interface CheckoutHandle {
  /** The git program. */
  bin: string
  dir: string
  display: string
  /** The repository's own folder: ".git", or wherever that points to. */
  gitDir: string
  /** The same, but for a work tree that shares another one's branches and settings: theirs. */
  commonDir: string
  /** Without a secret: hooks and filters of the repository read it. */
  env: Env
  /** Git's settings for the commands that talk to the remote, the user's token among them. */
  remote: Record<string, string>
  /** "owner/name" of a repository on GitHub. */
  github: string | null
  /** Git's settings, as they apply to this repository at the moment of the call. */
  settings: () => Promise<Settings>
  /** What the user has to hear of the job, though it goes well. */
  notices: string[]
  /** Only some of the repository's files are in the work tree. */
  sparse?: boolean
}

export interface GitOptions {
  timeoutMs?: number
  input?: string
  env?: Env
  /** Hears the output line by line, in place of the result. */
  onLine?: (text: string) => void
}

const TIMEOUT_MS = 30_000

/** An editor or a terminal holds the repository's lock for moments only. */
const LOCK_WAITS_MS = [100, 300, 1000, 2000]

export async function execute(
  { bin, dir, env, commonDir }: CheckoutHandle,
  args: string[],
  options: GitOptions = {},
): Promise<ChildRunResult> {
  const { onLine } = options
  const outputOptions = onLine && {
    onLine: (stream: string, text: string) => {
      if (stream === 'stdout') onLine(text)
    },
    keepOutput: false,
  }
  const attempt = () =>
    run(bin, ['-C', dir, ...args], {
      env: { ...env, ...options.env },
      input: options.input,
      timeoutMs: options.timeoutMs ?? TIMEOUT_MS,
      windowsHide: true,
      ...outputOptions,
    })
  let result = await attempt()
  for (const ms of LOCK_WAITS_MS) {
    if (result.code === 0 || !lockIn(result.stderr)) break
    await wait(ms)
    result = await attempt()
  }
  if (result.code !== 0 && tellsDamage(result.stderr)) noteDamage(commonDir)
  const lock = result.code === 0 ? null : lockIn(result.stderr)
  return lock && (await removeDeadLock(resolve(dir, lock))) ? attempt() : result
}

// A git that is killed leaves its lock behind, which keeps everybody out for good.

/** Programs that hold a lock without being called "git" do it for moments only. */
const YOUNGEST_DEAD_LOCK_MS = 3000

/** A process tells its age in whole seconds. */
const START_TOLERANCE_MS = 2000

const GIT_COMMAND = /(?:^|[\\/])git(?:\.exe)?"?(?:\s(?!.*--?daemon)|$)/

/** Removes a lock that no living process can have made. False when one may still have it. */
async function removeDeadLock(lock: string): Promise<boolean> {
  const madeAt = (await stat(lock).catch(() => null))?.mtimeMs
  if (madeAt === undefined) return true
  const repository = lock.replace(/[\\/]\.git[\\/].*$/, '')
  const processes = await listProcesses()
  if (Date.now() - madeAt < YOUNGEST_DEAD_LOCK_MS || !processes.length) return false
  for (const { pid, startedAt, command } of processes) {
    if (!GIT_COMMAND.test(command) || startedAt > madeAt + START_TOLERANCE_MS) continue
    // Only some systems say where it is at work, and it may have ended just now.
    const workingFolder = await readlink(`/proc/${pid}/cwd`).catch(() => null)
    if (workingFolder === null ? isAlive(pid) : `${workingFolder}/`.startsWith(`${repository}/`)) return false
  }
  await rm(lock, { force: true })
  return true
}

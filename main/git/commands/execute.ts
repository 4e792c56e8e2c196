// Starts git in a checkout. Waits while another program has the repository's lock, and removes a lock that a killed git
// has left.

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
  /** The folder as people read it, with "~" for the home folder. */
  display: string
  /** The repository's own folder: ".git", or wherever that points to. */
  gitDir: string
  /** The folder with branches and settings. The same as `gitDir`, unless this work tree shares those of another one. */
  commonDir: string
  /** For git and all that it starts. It has no secrets, since the repository's hooks and filters can read it. */
  env: Env
  /** Git's settings for the commands that talk to the remote, the user's token among them. */
  remote: Record<string, string>
  /** "owner/name" of a repository on GitHub. */
  github: string | null
  /** Git's settings, as they apply to this repository at the moment of the call. */
  settings: () => Promise<Settings>
  /** Sentences that the user has to read, though the job goes well. */
  notices: string[]
  /** True when the work tree has only some of the repository's files. */
  sparse?: boolean
}

export interface GitOptions {
  timeoutMs?: number
  input?: string
  env?: Env
  /** Hears the output line by line, in place of the result. */
  onLine?: (text: string) => void
  /** The output has what people have written, and the diagnostics log gets nothing of it. */
  isPrivate?: boolean
}

const TIMEOUT_MS = 30_000

/** The pauses between the tries while the repository is locked: an editor or a terminal holds the lock for moments only. */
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
      isPrivate: options.isPrivate,
      ...outputOptions,
    })

  let result = await attempt()
  for (const ms of LOCK_WAITS_MS) {
    if (result.code === 0 || !lockIn(result.stderr)) break
    await wait(ms)
    result = await attempt()
  }
  if (result.code === 0) return result

  if (tellsDamage(result.stderr)) noteDamage(commonDir)
  const lock = lockIn(result.stderr)
  return lock && (await removeDeadLock(resolve(dir, lock))) ? attempt() : result
}

// A git that is killed leaves its lock behind, and no other git can work there until that is removed.

/** A younger lock may belong to a program that isn't called "git". Such programs hold it for moments only. */
const YOUNGEST_DEAD_LOCK_MS = 3000

/** The system tells when a process was started in whole seconds only. */
const START_TOLERANCE_MS = 2000

/** The command line of a git program, but for its server (`git daemon`). */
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
    // Null where the system doesn't tell a process's folder, and when the process has ended just now.
    const workingFolder = await readlink(`/proc/${pid}/cwd`).catch(() => null)
    const mayHaveLock =
      workingFolder === null ? isAlive(pid) : `${workingFolder}/`.startsWith(`${repository}/`)
    if (mayHaveLock) return false
  }
  await rm(lock, { force: true })
  return true
}

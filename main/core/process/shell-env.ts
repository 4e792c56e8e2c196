// The environment that the user's tools expect: the one of their login shell, which a desktop application that was
// not started from a terminal doesn't have.

import { spawn } from 'node:child_process'
import { win32 } from 'node:path'
import { config } from '../config'
import { type Env, OS } from '../platform'
import { trackChild } from './children'
import { withoutOwnSecrets } from './own-secrets'
import { delimiter, fallbackDirs, joinPath, pathDirs, pathValue, withPath } from './path'
import { run } from './run'

/** Stands before and after the environment in the shell's output: the user's profile may print something, too. */
const MARK = '__PLOVIN_SHELL_ENV__'
const READ_LIMIT_MS = 8000

/** How long the output may stay open after the shell has ended: a profile may leave programs behind. */
const DRAIN_MS = 300

let cachedEnv: Promise<Env> | null = null

/** Never fails. Everybody gets the same record, so copy it to change it. */
export async function getShellEnv(): Promise<Env> {
  if (config().inheritShellEnv) return { ...process.env }
  cachedEnv ??= (OS.family === 'windows' ? readWindowsEnv() : readShellEnv()).catch(fallbackEnv)
  return cachedEnv
}

/** Has the environment read anew, as after a tool was installed: its folder may be new on the PATH. */
export function invalidateShellEnv(): void {
  cachedEnv = null
}

async function readShellEnv(): Promise<Env> {
  const shell = process.env.SHELL || (OS.family === 'mac' ? '/bin/zsh' : '/bin/bash')
  const output = await shellOutput(shell, `printf %s ${MARK}; env -0; printf %s ${MARK}`)
  const start = output.indexOf(MARK) + MARK.length
  const end = output.lastIndexOf(MARK)
  if (end < start) throw new Error('The login shell printed no environment.')

  const variables: Env = {}
  for (const entry of output.slice(start, end).split('\0')) {
    const equals = entry.indexOf('=')
    const name = entry.slice(0, equals)
    if (name) variables[name] = entry.slice(equals + 1)
  }
  const env = withoutOwnSecrets(variables)
  if (!env.PATH) throw new Error('The login shell has no PATH.')
  return withFallbackDirs(env)
}

function shellOutput(shell: string, command: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(shell, ['-ilc', command], {
      // These two keep common additions to zsh from asking for an update, or from opening tmux before the command.
      env: { ...process.env, DISABLE_AUTO_UPDATE: 'true', ZSH_TMUX_AUTOSTARTED: 'true' },
      stdio: ['ignore', 'pipe', 'ignore'],
      // An interactive shell takes the terminal that the application was started from, and stops it.
      detached: true,
      timeout: READ_LIMIT_MS,
      killSignal: 'SIGKILL',
    })
    trackChild(child, shell)
    let output = ''
    child.stdout.setEncoding('utf8').on('data', piece => {
      output += piece
    })
    child.once('error', reject)
    child.once('exit', () => setTimeout(() => child.stdout.destroy(), DRAIN_MS))
    child.once('close', () => resolve(output))
  })
}

async function readWindowsEnv(): Promise<Env> {
  const system = win32.join(process.env.SystemRoot || 'C:\\Windows', 'System32')
  const script = ['Machine', 'User']
    .map(level => `[Environment]::GetEnvironmentVariable('Path', '${level}')`)
    .join('; ')
  const { code, stdout } = await run(
    win32.join(system, 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    ['-NoProfile', '-NonInteractive', '-Command', script],
    { timeoutMs: READ_LIMIT_MS, windowsHide: true },
  )

  if (code !== 0) throw new Error('The PATH of the system settings could not be read.')
  const settings = stdout.split(/[\n;]/).map(dir => dir.trim())
  const dirs = [...settings, ...pathDirs(process.env, 'windows'), ...fallbackDirs()]
  return withPath(process.env, joinPath(dirs, 'windows'), 'windows')
}

const fallbackEnv = (): Env => withFallbackDirs(process.env)

/**
 * An environment with all folders on its PATH in which this application finds programs. So they also find each other: what npm has
 * installed looks for `node`, and an agent for the commands that it was given.
 */
function withFallbackDirs(env: Env): Env {
  const dirs = [pathValue(env, OS.family), ...fallbackDirs()]
  return withPath(env, dirs.filter(Boolean).join(delimiter(OS.family)), OS.family)
}

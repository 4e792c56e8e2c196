// Opens the user's desktop applications as their system does, so that they go on when this application ends.

import { spawn } from 'node:child_process'
import { posix, win32 } from 'node:path'
import { isRunning as isRunningHere } from '../../core/apps'
import { config } from '../../core/config'
import { type Env, type Family, OS, thisMachine } from '../../core/platform'
import { type ChildRunResult, type RunOptions, run } from '../../core/process'
import { openCommandFor } from '../../shell/system'

interface AppLaunch {
  /** The name by which macOS opens the application. Without one, it is opened by its path. */
  bundleId?: string
  /** Where the application was found. On macOS it can be null when there is a `bundleId`. */
  path: string | null
  /** Documents to open. */
  files?: string[]
  /** Whether the window that the user works in stays in front. */
  background?: boolean
}

interface LaunchCommand {
  file: string
  args: string[]
  /** Whether `file` is the application itself, and not a program that opens it and ends. */
  detached: boolean
  cwd?: string
}

export async function launchApp(
  app: AppLaunch,
  options: Pick<RunOptions, 'timeoutMs' | 'signal'> = {},
): Promise<ChildRunResult> {
  const command = launchCommand(app, OS.family, config().openCommand)
  if (!command) return notStarted('The app wasn’t found.')
  return command.detached
    ? startDetached(command, launchEnv())
    : run(command.file, command.args, { ...options, env: launchEnv() })
}

export function launchCommand(
  { bundleId, path, files = [], background = false }: AppLaunch,
  family: Family,
  openCommand: string,
): LaunchCommand | null {
  if (family === 'mac') {
    if (!bundleId && !path) return null
    const app = bundleId ? ['-b', bundleId] : ['-a', path!]
    const args = [...(background ? ['-g'] : []), ...app, ...files]
    return { file: openCommand, args, detached: false }
  }
  if (!path) return null
  if (path.endsWith('.desktop')) return { file: 'gio', args: ['launch', path, ...files], detached: false }
  const cwd = (family === 'windows' ? win32 : posix).dirname(path)
  return { file: path, args: files, detached: true, cwd }
}

/** The only links that open something within an application. A link from outside could make the application do anything. */
type AppLink = 'obsidian://show-plugin?id=obsidian-local-rest-api'

export function openAppLink(
  link: AppLink,
  options: Pick<RunOptions, 'timeoutMs'> = {},
): Promise<ChildRunResult> {
  const { program, args } = openCommandFor(process.platform, config().openCommand, link)
  return run(program, args, { ...options, env: launchEnv() })
}

const notStarted = (spawnError: string): ChildRunResult => ({
  code: null,
  stdout: '',
  stderr: '',
  timedOut: false,
  aborted: false,
  spawnError,
})

/** Answers as soon as the program runs, without waiting for its end. */
const startDetached = ({ file, args, cwd }: LaunchCommand, env: Env): Promise<ChildRunResult> =>
  new Promise(resolve => {
    const child = spawn(file, args, { env, cwd, detached: true, stdio: 'ignore' })
    child.once('error', ({ message }) => resolve(notStarted(message)))
    child.once('spawn', () => {
      child.unref()
      resolve({ code: 0, stdout: '', stderr: '', timedOut: false, aborted: false })
    })
  })

/** On macOS, applications that are opened from the Dock only get these variables, and none of a shell. */
const MAC_KEEPS = ['HOME', 'USER', 'LOGNAME', 'SHELL', 'TMPDIR', 'LANG', 'LC_ALL', '__CF_USER_TEXT_ENCODING']

/** Variables that are meant for this application, its runtime and its build, and that would confuse another one. */
const OWN_VARIABLES = /^(?:NODE_ENV|NODE_OPTIONS|(?:PLOVIN|VITE)_\w+)$/i

export function launchEnv(family: Family = OS.family, env: Env = process.env): Env {
  const keptVariables = Object.entries(env).filter(([name, value]) =>
    family === 'mac' ? value && MAC_KEEPS.includes(name) : !OWN_VARIABLES.test(name),
  )
  const path = family === 'mac' && { PATH: '/usr/bin:/bin:/usr/sbin:/sbin' }
  return { ...Object.fromEntries(keptVariables), ...path }
}

/** Whether a program of that name runs. */
export const isRunning = (processName: string): Promise<boolean> =>
  isRunningHere(processName, thisMachine(), config())

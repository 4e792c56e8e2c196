// Opens the user's desktop applications the way their system does, so that they run on when this one has ended.

import { spawn } from 'node:child_process'
import { posix, win32 } from 'node:path'
import { isRunning as isRunningHere } from '../../core/apps'
import { config } from '../../core/config'
import { type Env, type Family, OS, thisMachine } from '../../core/platform'
import { type ChildRunResult, type RunOptions, run } from '../../core/process'
import { openCommandFor } from '../../shell/system'

interface AppLaunch {
  /** Without one, macOS opens it by its path. */
  bundleId?: string
  /** Where it was found; macOS needs none beside a bundle id. */
  path: string | null
  /** Documents to open. */
  files?: string[]
  /** The window in front stays there. */
  background?: boolean
}

interface LaunchCommand {
  file: string
  args: string[]
  /** The application itself, and not a program that opens it. */
  isAppItself: boolean
  cwd?: string
}

export async function launchApp(
  app: AppLaunch,
  options: Pick<RunOptions, 'timeoutMs' | 'signal'> = {},
): Promise<ChildRunResult> {
  const command = launchCommand(app, OS.family, config().openCommand)
  if (!command) return notStarted('The app wasn’t found.')
  return command.isAppItself
    ? startDetached(command, launchEnv())
    : run(command.file, command.args, { ...options, env: launchEnv() })
}

export function launchCommand(
  { bundleId, path, files = [], background = false }: AppLaunch,
  family: Family,
  openCommand: string,
): LaunchCommand | null {
  if (family === 'mac') {
    const app = bundleId ? ['-b', bundleId] : path ? ['-a', path] : null
    if (!app) return null
    const args = [...(background ? ['-g'] : []), ...app, ...files]
    return { file: openCommand, args, isAppItself: false }
  }
  if (!path) return null
  if (path.endsWith('.desktop')) return { file: 'gio', args: ['launch', path, ...files], isAppItself: false }
  const cwd = (family === 'windows' ? win32 : posix).dirname(path)
  return { file: path, args: files, isAppItself: true, cwd }
}

/** Links that lead into an application. They are fixed: what comes from outside could make it do anything. */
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

/** Over as soon as the program runs. */
const startDetached = ({ file, args, cwd }: LaunchCommand, env: Env): Promise<ChildRunResult> =>
  new Promise(resolve => {
    const child = spawn(file, args, { env, cwd, detached: true, stdio: 'ignore' })
    child.once('error', ({ message }) => resolve(notStarted(message)))
    child.once('spawn', () => {
      child.unref()
      resolve({ code: 0, stdout: '', stderr: '', timedOut: false, aborted: false })
    })
  })

/** On macOS an application gets nothing of the shell that this one was started from. */
const MAC_KEEPS = ['HOME', 'USER', 'LOGNAME', 'SHELL', 'TMPDIR', 'LANG', 'LC_ALL', '__CF_USER_TEXT_ENCODING']

/** What is meant for this application alone, its runtime and its build. */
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

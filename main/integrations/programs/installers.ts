// The ways in which a program can be installed on this machine, and running one of them.

import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Env, type Family, OS } from '../../core/platform'
import { tildify, which } from '../../core/process'
import type { InstallerOffer, InstallMethod, Outcome, ToolContext, ToolStatus } from '../tool-adapter'
import { runShown } from './run-shown'

const INSTALL_MS = 10 * 60_000

/** The ways in which a tool can be installed. Those that are left out aren't offered. */
export interface InstallSpec {
  /** The maker's own installer: the address of its script, the shell that it is written for, and the script for Windows. */
  script?: { address: string; shell: 'bash' | 'sh'; windows?: string }
  uv?: { pkg: string }
  pipx?: { pkg: string }
  /**
   * `folder`: where the application brings the package itself, so that no registry is asked.
   * `prefix`: the folder to install into, when it isn't npm's own.
   */
  npm?: { pkg: string; folder?: string; prefix?: string }
  brew?: { formula: string } | { cask: string }
  /** Variables that every installer gets. */
  env?: Env
}

export const INSTALL_METHODS: readonly InstallMethod[] = ['script', 'uv', 'pipx', 'npm', 'brew']

const INSTALLER_LABEL: Record<InstallMethod, string> = {
  script: 'Official installer',
  uv: 'uv',
  pipx: 'pipx',
  npm: 'npm',
  brew: 'Homebrew',
}

/** npm's error when only administrators may write into its folder, as with a Node.js that came with the system. */
const MAY_NOT_WRITE = /^npm (?:error|ERR!) code (?:EACCES|EROFS)$/m

const POWERSHELL_ARGS = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command']

/** The program that has to be there for an installation method. */
const installerProgram = (method: InstallMethod, family: Family) => {
  if (method === 'script') return family === 'windows' ? 'powershell' : 'curl'
  return method
}

/** The methods that a tool can be installed with on this system, the best one first. */
export const offered = (spec: InstallSpec, family: Family): InstallMethod[] =>
  INSTALL_METHODS.filter(method => {
    if (family === 'windows' && method === 'script') return spec.script?.windows
    if (family === 'windows' && method === 'brew') return false
    return spec[method]
  })

function installerArgs(
  spec: InstallSpec,
  method: Exclude<InstallMethod, 'script'>,
  installedNow?: Pick<ToolStatus, 'binary' | 'others'>,
): string[] {
  const { uv, pipx, npm, brew } = spec
  if (method === 'uv') return ['tool', 'install', '--upgrade', uv?.pkg ?? '']
  if (method === 'pipx') return ['install', '--force', pipx?.pkg ?? '']
  if (method === 'npm') {
    const place = npm?.prefix ? ['--prefix', npm.prefix] : []
    // Newer versions of npm don't run a package's scripts without this option. One of them downloads the program itself.
    const published = [`--allow-scripts=${npm?.pkg}`, `${npm?.pkg}@latest`]
    return ['install', '-g', ...place, ...(npm?.folder ? ['--install-links', npm.folder] : published)]
  }
  if (brew && 'formula' in brew) return ['install', brew.formula]
  // For a cask that is installed already, "install" would change nothing.
  const isInstalled = [installedNow?.binary, ...(installedNow?.others ?? [])].some(
    copy => copy?.source === 'brew',
  )
  return [isInstalled ? 'reinstall' : 'install', '--cask', brew?.cask ?? '']
}

/** The command line for people to read, as they would type it themselves. */
export function installerCommand(
  spec: InstallSpec,
  method: InstallMethod,
  family: Family,
  installedNow?: Pick<ToolStatus, 'binary' | 'others'>,
): string {
  if (method !== 'script') {
    return [method, ...installerArgs(spec, method, installedNow).map(tildify)].join(' ')
  }
  const { address = '', shell = 'sh', windows = '' } = spec.script ?? {}
  return family === 'windows' ? `irm ${windows} | iex` : `curl -fsSL ${address} | ${shell}`
}

export const listInstallers = (spec: InstallSpec, env: Env): Promise<InstallerOffer[]> =>
  Promise.all(
    offered(spec, OS.family).map(async (method, index) => {
      const program = installerProgram(method, OS.family)
      const available = Boolean(await which(program, env))
      return {
        method,
        label: INSTALLER_LABEL[method],
        command: installerCommand(spec, method, OS.family),
        available,
        recommended: index === 0,
        note: available ? null : `${program} not found on ${OS.thisDevice}`,
      }
    }),
  )

export async function runInstaller(
  spec: InstallSpec,
  method: InstallMethod,
  current: ToolStatus,
  context: ToolContext,
): Promise<Outcome> {
  const failed = (message: string) => ({ ok: false, message })
  if (!offered(spec, OS.family).includes(method)) {
    return failed('This install method isn’t offered for this tool.')
  }
  const program = installerProgram(method, OS.family)
  const programPath = await which(program, context.env)
  if (!programPath) {
    const name = program === 'powershell' ? 'PowerShell' : program
    return failed(`${name} not found on ${OS.thisDevice}.`)
  }

  const attempt = async (attemptSpec: InstallSpec) => {
    const { file, args } =
      method === 'script'
        ? scriptCommand(attemptSpec, programPath)
        : { file: programPath, args: installerArgs(attemptSpec, method, current) }
    const command = installerCommand(attemptSpec, method, OS.family, current)
    const env = { ...context.env, NONINTERACTIVE: '1', ...attemptSpec.env }
    return runShown(command, file, args, context, { env, timeoutMs: INSTALL_MS })
  }
  let result = await attempt(spec)
  // The user may have set a folder for npm that no PATH leads to.
  const isOutOfReach = async () => result.code === 0 && !(await which(current.cli, context.env))
  if (spec.npm && method === 'npm' && (MAY_NOT_WRITE.test(result.stderr) || (await isOutOfReach()))) {
    // This folder needs no administrator, and is always searched.
    result = await attempt({ ...spec, npm: { ...spec.npm, prefix: join(homedir(), '.local') } })
  }

  if (result.aborted) return failed('Installation canceled.')
  if (result.timedOut) return failed('Installation timed out after 10 minutes.')
  if (result.code !== 0) {
    const otherwise = `Installer exited with code ${result.code}. See the output for details.`
    return failed(result.spawnError ?? otherwise)
  }
  return { ok: true, message: `${current.product} installed.` }
}

/**
 * Downloads the whole script before it runs. In a plain pipe, a failed download would pass for a successful installation, and half a
 * script could run. `exec` replaces the shell by the installer, so that it ends when the user cancels.
 */
function scriptCommand({ script }: InstallSpec, program: string): { file: string; args: string[] } {
  if (OS.family === 'windows') {
    return { file: program, args: [...POWERSHELL_ARGS, `irm ${script?.windows} | iex`] }
  }
  const shell = script?.shell ?? 'sh'
  const command = `script=$("$0" -fsSL "$1") && exec ${shell} <<END\n$script\nEND`
  return { file: `/bin/${shell}`, args: ['-c', command, program, script?.address ?? ''] }
}

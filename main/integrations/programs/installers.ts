// The ways in which a program can be installed on this machine, and running one of them.

import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Env, type Family, OS } from '../../core/platform'
import { tildify, which } from '../../core/process'
import type { InstallerOffer, InstallMethod, Outcome, ToolContext, ToolStatus } from '../tool-adapter'
import { runShown } from './run-shown'

const INSTALL_MS = 10 * 60_000

/** What a tool can be installed with. */
export interface InstallSpec {
  /** The vendor's own installer: the addresses of its scripts, and the shell that the first is written for. */
  script?: { address: string; shell: 'bash' | 'sh'; windows?: string }
  uv?: { pkg: string }
  pipx?: { pkg: string }
  /** `folder`: the application brings the package itself, and no registry is asked. `prefix`: below which it goes. */
  npm?: { pkg: string; folder?: string; prefix?: string }
  brew?: { formula: string } | { cask: string }
  /** For the installer, whichever it is. */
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

/** npm's words where a Node.js that came with the system keeps its packages: only administrators may write there. */
const MAY_NOT_WRITE = /^npm (?:error|ERR!) code (?:EACCES|EROFS)$/m

const POWERSHELL_ARGS = ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-Command']

/** The program that a method needs. */
const installerProgram = (method: InstallMethod, family: Family) => {
  if (method === 'script') return family === 'windows' ? 'powershell' : 'curl'
  return method
}

/** The best first. */
export const offeredMethods = (spec: InstallSpec, family: Family): InstallMethod[] =>
  INSTALL_METHODS.filter(method =>
    family === 'windows' && (method === 'script' || method === 'brew')
      ? method === 'script' && spec.script?.windows
      : spec[method],
  )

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
    // Without it a newer npm leaves out the script that brings the program, and ends well.
    const published = [`--allow-scripts=${npm?.pkg}`, `${npm?.pkg}@latest`]
    return ['install', '-g', ...place, ...(npm?.folder ? ['--install-links', npm.folder] : published)]
  }
  if (brew && 'formula' in brew) return ['install', brew.formula]
  // "install" leaves a cask that is there as it is.
  const isInstalled = [installedNow?.binary, ...(installedNow?.others ?? [])].some(
    copy => copy?.source === 'brew',
  )
  return [isInstalled ? 'reinstall' : 'install', '--cask', brew?.cask ?? '']
}

/** The command line as the user would type it. */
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
    offeredMethods(spec, OS.family).map(async (method, at) => {
      const program = installerProgram(method, OS.family)
      const available = Boolean(await which(program, env))
      return {
        method,
        label: INSTALLER_LABEL[method],
        command: installerCommand(spec, method, OS.family),
        available,
        recommended: at === 0,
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
  if (!offeredMethods(spec, OS.family).includes(method)) {
    return failed('This install method isn’t offered for this tool.')
  }
  const program = installerProgram(method, OS.family)
  const programPath = await which(program, context.env)
  if (!programPath) {
    const name = program === 'powershell' ? 'PowerShell' : program
    return failed(`${name} not found on ${OS.thisDevice}.`)
  }
  const attempt = async (attemptSpec: InstallSpec) => {
    const [file, args] =
      method === 'script'
        ? scriptCommand(attemptSpec, programPath)
        : [programPath, installerArgs(attemptSpec, method, current)]
    const command = installerCommand(attemptSpec, method, OS.family, current)
    const env = { ...context.env, NONINTERACTIVE: '1', ...attemptSpec.env }
    return runShown(command, file, args, context, { env, timeoutMs: INSTALL_MS })
  }
  let result = await attempt(spec)
  if (spec.npm && method === 'npm' && MAY_NOT_WRITE.test(result.stderr)) {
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
 * The whole script comes first and runs then. In a plain pipe, a download that fails would pass for an installation
 * that worked, and one that breaks off would run in part. `exec`, so that a cancel reaches the installer itself.
 */
function scriptCommand({ script }: InstallSpec, program: string): [file: string, args: string[]] {
  if (OS.family === 'windows') return [program, [...POWERSHELL_ARGS, `irm ${script?.windows} | iex`]]
  const shell = script?.shell ?? 'sh'
  const command = `script=$("$0" -fsSL "$1") && exec ${shell} <<END\n$script\nEND`
  return [`/bin/${shell}`, ['-c', command, program, script?.address ?? '']]
}

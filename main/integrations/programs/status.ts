// Puts together the status of a tool that is a program, from what the tool's adapter has found out.

import { productOf } from '../../../common/tools'
import type { Env } from '../../core/platform'
import type { Binary, BinarySource, ToolAdapter, ToolAuth, ToolStatus } from '../tool-adapter'
import type { FoundBinaries } from './binaries'
import { type InstallSpec, listInstallers } from './installers'
import { newer } from './versions'

const SOURCE_LABEL: Record<BinarySource, string> = {
  standalone: 'Official installer',
  uv: 'uv',
  pipx: 'pipx',
  npm: 'npm',
  brew: 'Homebrew',
  other: 'Other',
}

export const UNKNOWN_AUTH: ToolAuth = { state: 'unknown', label: null, detail: null }

/** What the adapter has found out. `step2` is what comes after the installation, as a sign-in. */
interface ToolFindings extends Pick<ToolStatus, 'step2' | 'probeLabel'> {
  binaries: FoundBinaries
  auth?: ToolAuth
  signInModes?: ToolStatus['signInModes']
  /** The newest published version. Null when nobody knows it. */
  latest?: string | null
}

export async function toolStatus(
  { toolId, cli }: Pick<ToolAdapter, 'toolId' | 'cli'>,
  install: InstallSpec,
  env: Env,
  findings: ToolFindings,
): Promise<ToolStatus> {
  const { binaries, auth = UNKNOWN_AUTH, signInModes = [], latest = null, step2, probeLabel } = findings
  const version = versionNumber(binaries.binary)
  return {
    toolId,
    cli,
    product: productOf(toolId),
    ...binaries,
    auth,
    installers: await listInstallers(install, env),
    step2,
    signInModes,
    update: latest && version && newer(latest, version) ? { latest } : null,
    probeLabel,
    checkedAt: new Date().toISOString(),
  }
}

/** Null for a program that works but doesn't tell its version. */
const versionNumber = (binary: Binary | null) => (/^\d/.test(binary?.version ?? '') ? binary?.version : null)

/** The rows that the card of every program begins with, by their labels. */
export const programRows = ({ cli, binary }: ToolStatus): Record<string, string> => ({
  cli,
  ...(binary?.version && { version: binary.version }),
  ...(binary && { binary: binary.path, installSource: SOURCE_LABEL[binary.source] }),
})

export const accountRow = ({ auth }: ToolStatus): Record<string, string> =>
  auth.state === 'signed_in' && auth.label ? { auth: auth.label } : {}

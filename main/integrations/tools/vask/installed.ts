// Finds out which agents have the VASK commands. The `vask` program notes down which files it has copied, and this looks whether
// they are still there.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import { objectIn } from '../../../../common/json'
import { formatDate } from '../../../../common/times'
import { tildify } from '../../../core/process'
import { newer } from '../../programs/versions'

export interface VaskInstall {
  /** Named as for programs with an account, since all are shown alike: "signed in" is when Claude Code has all the commands. */
  state: 'signed_in' | 'signed_out'
  label: string | null
  detail: string
  /** The names of the agents that have all the commands: "Claude Code", "OpenCode". */
  agents: string[]
  /** How many files Claude Code has. */
  files: number
  version: string | null
}

const AGENT_LABEL: Record<string, string> = {
  claude: 'Claude Code',
  codex: 'Codex',
  opencode: 'OpenCode',
  antigravity: 'Antigravity',
  copilot: 'GitHub Copilot',
}

const maybe = z.string().optional().catch(undefined)
const Files = z.array(z.string()).catch([])

const Manifest = z
  .object({
    version: maybe,
    targets: z.record(z.string(), Files).optional().catch(undefined),
    /** Older versions only installed for Claude Code, and listed its files here. */
    files: Files.optional(),
    pkgRoot: maybe,
    installedAt: maybe,
  })
  .transform(({ files, targets, ...rest }) => ({
    ...rest,
    targets: targets ?? (files && { claude: files }) ?? {},
  }))

type VaskManifest = z.infer<typeof Manifest>

/** The folder with the files that the commands refer to, as Claude Code has them. */
export const vaskFolder = (): string => join(homedir(), '.claude', 'skills', 'vask')

export async function readVaskManifest(): Promise<VaskManifest | null> {
  const text = await readFile(join(vaskFolder(), '.vask-manifest.json'), 'utf8').catch(() => '')
  return Manifest.safeParse(objectIn(text)).data ?? null
}

export async function readInstall(cliVersion: string | null): Promise<VaskInstall> {
  const manifest = await readVaskManifest()
  // An agent that lacks one of the files counts as having none: a stage could need just that one.
  const completeTargets = Object.entries(manifest?.targets ?? {}).filter(
    ([, files]) => files.length && files.every(file => existsSync(file)),
  )
  const agents = completeTargets.map(([agent]) => AGENT_LABEL[agent] ?? agent)
  const files = Object.fromEntries(completeTargets).claude?.length ?? 0
  const version = manifest?.version ?? null
  if (!manifest || !files) {
    const claude = manifest?.targets.claude ?? []
    const missing = claude.filter(file => !existsSync(file)).length
    const detail =
      missing < claude.length
        ? `${missing} of the ${claude.length} files of the /vask:* commands are missing in Claude Code. Install them again.`
        : 'The /vask:* commands aren’t installed in Claude Code.'
    return { state: 'signed_out', label: null, detail, agents, files: 0, version }
  }
  const detail = describe(manifest, files, cliVersion)
  return { state: 'signed_in', label: 'Claude Code', detail, agents, files, version }
}

function describe({ version, installedAt, pkgRoot }: VaskManifest, files: number, cliVersion: string | null) {
  const hasDate = !Number.isNaN(Date.parse(installedAt ?? ''))
  const date = hasDate ? ` on ${formatDate(installedAt, { withYear: true })}` : ''
  // Installed packages lie in a folder of npm's. Elsewhere, it is a developer's own copy.
  const localFolder = pkgRoot?.replaceAll('\\', '/').includes('/node_modules/') ? '' : pkgRoot
  const origin = localFolder ? ` from a local checkout (${tildify(localFolder)})` : ''
  const isOutdated = cliVersion && version && newer(cliVersion, version)
  const advice = isOutdated ? ` Older than the CLI (${cliVersion}) — reinstall to update.` : ''
  return `Commands v${version ?? '?'} · ${files} files · installed${date}${origin}.${advice}`
}

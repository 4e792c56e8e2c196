// Obsidian: the user's notes, which agents read, and where stages copy their documents to. A plugin inside the open vault
// serves both.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { counted } from '../../../common/amounts'
import type { ConnectorApp, ConnectorStatus, ObsidianAccess } from '../../../common/connections'
import { fieldsOf, objectIn } from '../../../common/json'
import { codeOf, isCertificateProblem } from '../../../common/node/trust'
import { OBSIDIAN } from '../../core/apps'
import { OS } from '../../core/platform'
import { firstLine, redact, tildify } from '../../core/process'
import { timed } from '../../core/time-limit'
import {
  blankStatus,
  type Connector,
  inspectApp,
  type LocalApp,
  openApp,
  openAppLink,
} from '../../integrations'
import { ensureReadable, keep } from '../common/kept'
import { configuring, messageOf } from '../common/status'
import { ServiceError } from '../common/web'
import {
  ADDRESSES,
  acceptsKey,
  CERTIFICATE_CHANGED,
  findPlugin,
  KEY_REJECTED,
  PLUGIN,
  type PluginAddresses,
  pinKey,
  updateNeeded,
} from './plugin'
import { mcpAddress, roundTrip } from './session'
import {
  exportFrom,
  forgetSettings,
  NO_EXPORT,
  type ObsidianSettings,
  readSettings,
  TOOL_ID,
} from './settings'

const APP: LocalApp = {
  appName: 'Obsidian',
  bundleId: 'md.obsidian',
  app: OBSIDIAN,
  downloadUrl: 'https://obsidian.md/download',
}
const OPEN_MS = 15_000

/** The plugin has the same ports on every computer. Tests bring their own. */
export const obsidianConnector = (addresses: PluginAddresses = ADDRESSES): Connector => ({
  status: () => timed(() => inspect(addresses)),
  async test() {
    const { latencyMs, ...status } = await timed(() => inspect(addresses))
    const problem = problemOf(status)
    // Everybody has a vault of their own, so this result says nothing about others.
    return { ok: !problem, onlyHere: true, latencyMs, message: problem ?? describe(status), status }
  },
  configFor({ app, obsidian, serverUrl, tools }): Record<string, string> {
    if (!obsidian?.plugin) return {}
    const { plugin, export: exports } = obsidian
    return {
      transport: 'http · Obsidian plugin',
      url: serverUrl,
      app: withVersion('Obsidian', app?.version),
      server: withVersion(PLUGIN, plugin.version),
      tools: String(tools.length),
      auth: `API key · ${OS.keychain}`,
      vaultAccess: exports.enabled ? `Read · export to ${exports.folder}/` : 'Read-only',
    }
  },
  configure: configuring(async (input, signal) => {
    const settings = await settingsFrom(addresses, input, signal)
    signal.throwIfAborted()
    await keep(TOOL_ID, 'key', settings)
    return inspect(addresses)
  }),

  forget: forgetSettings,
  async openApp() {
    const { running } = await inspectApp(APP)
    if (!running || (await findPlugin(addresses, null))) return openApp(APP)
    // Obsidian runs without the plugin: its page there is where the user installs it, or switches it on.
    const link = 'obsidian://show-plugin?id=obsidian-local-rest-api'
    const { code, stderr, stdout } = await openAppLink(link, { timeoutMs: OPEN_MS })
    if (code === 0) return { ok: true, message: `Showing ${PLUGIN} in Obsidian…` }
    return { ok: false, message: firstLine(redact(stderr), redact(stdout)) || 'Couldn’t open Obsidian.' }
  },
})

/** "Obsidian 1.8.9", or the name alone when the version isn't known. */
const withVersion = (name: string, version: string | null | undefined) =>
  [name, version].filter(Boolean).join(' ')

/** Checks what the panel has sent. A field that it leaves out stays as it was saved. */
async function settingsFrom(
  addresses: PluginAddresses,
  input: unknown,
  signal: AbortSignal,
): Promise<ObsidianSettings> {
  if (!input || typeof input !== 'object') throw new ServiceError('Paste the plugin’s API key.')
  const typed = input as { key?: unknown; export?: unknown }
  await ensureReadable(TOOL_ID, 'key')
  const saved = await readSettings()
  const exports = typed.export === undefined ? (saved?.export ?? NO_EXPORT) : exportFrom(typed.export)

  const key = typeof typed.key === 'string' ? typed.key.trim() : ''
  if (!key) {
    if (!saved) throw new ServiceError('Paste the plugin’s API key.')
    return { ...saved, export: exports }
  }
  if (!/^[!-~]{16,512}$/.test(key)) {
    const advice = `Copy it again from Settings → ${PLUGIN}.`
    throw new ServiceError(`That doesn’t look like the plugin’s API key. ${advice}`)
  }
  return { ...(await pinKey(addresses, key, signal)), export: exports }
}

// ── How the vault stands ─────────────────────────────────────────────────────────────────────────────────────────

/** Looks step by step at what agents need to read the vault, and ends where something is missing. */
export async function inspect(
  addresses: PluginAddresses,
): Promise<ConnectorStatus & { obsidian: ObsidianAccess }> {
  const [app, settings] = await Promise.all([inspectApp(APP), readSettings()])
  const access: ObsidianAccess = {
    vaults: app.running ? await openVaults() : [],
    plugin: null,
    key: settings !== null,
    keyError: null,
    entries: null,
    export: settings?.export ?? NO_EXPORT,
  }
  const status = {
    ...blankStatus({
      toolId: TOOL_ID,
      kind: 'plugin',
      transport: 'http',
      serverUrl: mcpAddress(settings?.url ?? addresses.secure),
      // An application that runs is installed, wherever it lies.
      app: { ...app, installed: app.installed || app.running, serverSwitch: null },
    }),
    obsidian: access,
  }

  const foundPlugin = app.running ? await findPlugin(addresses, settings) : null
  if (!foundPlugin) return status
  const { changed, ...plugin } = foundPlugin
  const withPlugin = { ...status, serverUrl: mcpAddress(plugin.url), obsidian: { ...access, plugin } }
  if (!settings) return withPlugin
  if (!plugin.mcp) return { ...withPlugin, error: updateNeeded(plugin.version) }

  const keyError = changed ? CERTIFICATE_CHANGED : await keyProblem(settings, plugin.url)
  if (keyError) return { ...withPlugin, obsidian: { ...withPlugin.obsidian, keyError } }
  try {
    const { entries, ...answer } = await roundTrip(settings)
    return { ...withPlugin, ...answer, authorized: true, obsidian: { ...withPlugin.obsidian, entries } }
  } catch (error) {
    return { ...withPlugin, error: messageOf(error) }
  }
}

/** Why the plugin at that address doesn't take the saved key; null when it does. */
async function keyProblem(settings: ObsidianSettings, url: string): Promise<string | null> {
  if (url !== settings.url) {
    return `The plugin now answers at ${url}, not ${settings.url}. Save the key again.`
  }
  try {
    return (await acceptsKey(settings)) ? null : KEY_REJECTED
  } catch (error) {
    if (error instanceof ServiceError) return error.message
    return isCertificateProblem(codeOf(error))
      ? CERTIFICATE_CHANGED
      : `Couldn’t check the key: ${codeOf(error) ?? messageOf(error)}`
  }
}

/** The paths of the vaults that are open in Obsidian. Only its settings on macOS are known to tell. */
async function openVaults(): Promise<string[]> {
  if (OS.family !== 'mac') return []
  const file = join(homedir(), 'Library/Application Support/obsidian/obsidian.json')
  const { vaults } = objectIn(await readFile(file, 'utf8').catch(() => '')) ?? {}
  return Object.values(fieldsOf(vaults))
    .map(fieldsOf)
    .flatMap(({ open, path }) => (open === true && typeof path === 'string' ? [tildify(path)] : []))
}

/** Why agents can't read the vault now; null when they can. */
export function problemOf({ app, obsidian, error, authorized }: ConnectorStatus): string | null {
  const { installed, running } = app as ConnectorApp
  const { plugin, key, keyError } = obsidian!
  if (!installed) return `Obsidian isn’t installed on ${OS.thisDevice}.`
  if (!running) return 'Obsidian isn’t open.'
  if (!plugin) {
    return `${PLUGIN} isn’t answering. Enable it in the vault Plovin should read, and keep that vault open.`
  }
  if (!plugin.mcp) return updateNeeded(plugin.version)
  if (!key) return 'Paste the plugin’s API key first.'
  return keyError ?? error ?? (authorized ? null : 'Obsidian’s MCP server didn’t answer.')
}

/** The name of the open vault. Null: several are open, or it isn't known. */
export const vaultName = ({ vaults }: ObsidianAccess): string | null =>
  vaults.length === 1 ? (vaults[0]!.split('/').filter(Boolean).at(-1) ?? null) : null

function describe({ app, obsidian, tools }: ConnectorStatus): string {
  const { plugin, entries } = obsidian!
  const vault = vaultName(obsidian!)
  return [
    withVersion('Obsidian', app?.version),
    withVersion(PLUGIN, plugin?.version),
    vault && `vault ${vault}`,
    counted(tools.length, 'tool'),
    entries !== null && `${counted(entries, 'item')} at the root`,
  ]
    .filter(Boolean)
    .join(' · ')
}

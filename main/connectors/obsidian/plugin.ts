// The plugin that serves a vault, "Local REST API with MCP": where it answers, and whether it is still the one that the
// user's key was saved for.

import { X509Certificate } from 'node:crypto'
import type { FoundPlugin } from '../../../common/connections'
import { objectIn } from '../../../common/json'
import { codeOf, isCertificateProblem } from '../../../common/node/trust'
import { within } from '../../core/time-limit'
import { ServiceError, textOf } from '../common/web'
import { type ObsidianSettings, trustOf } from './settings'
import { type Trust, withTrust } from './trust'

export interface PluginAddresses {
  secure: string
  plain: string
}

export const ADDRESSES: PluginAddresses = {
  secure: 'https://127.0.0.1:27124',
  plain: 'http://127.0.0.1:27123',
}

export const PLUGIN = 'Local REST API with MCP'
const PLUGIN_ID = 'obsidian-local-rest-api'
const CERTIFICATE = `/${PLUGIN_ID}.crt`
const MCP_SINCE = 4
const REQUEST_MS = 5000

export const KEY_REJECTED = `Obsidian rejected the key. Copy it again from Settings → ${PLUGIN}.`
export const CERTIFICATE_CHANGED =
  'The plugin answering now has another certificate than the one Plovin trusted: another vault may be open, or the plugin made a new one. Save the key again to trust it.'

export const updateNeeded = (version: string | null): string =>
  `${[PLUGIN, version].filter(Boolean).join(' ')} doesn’t serve MCP yet. Update it in Obsidian (Settings → Community plugins → Check for updates).`

interface Root {
  service?: string
  authenticated?: boolean
  versions?: { self?: string }
  manifest?: { id?: string; version?: string }
}

/** Null when none answers. */
export async function findPlugin(
  at: PluginAddresses,
  settings: ObsidianSettings | null,
): Promise<FoundPlugin | null> {
  const ask = (url: string, trust: Trust) => askRoot(url, trust).then(root => pluginIn(root, url))
  const pinned = settings?.url === at.secure && settings.ca ? { ca: settings.ca } : null
  let changed = false
  if (pinned) {
    try {
      const found = await ask(at.secure, pinned)
      if (found) return found
    } catch (error) {
      changed = isCertificateProblem(codeOf(error))
    }
  }
  if (!pinned || changed) {
    const found = await ask(at.secure, 'unverified').catch(() => null)
    if (found) return { ...found, changed }
  }
  return ask(at.plain, 'unverified').catch(() => null)
}

function pluginIn(root: Root | null, url: string): FoundPlugin | null {
  const { service, manifest, versions } = root ?? {}
  if (service !== 'Obsidian Local REST API' && manifest?.id !== PLUGIN_ID) return null
  const version = versions?.self || manifest?.version || null
  const major = Number.parseInt(version ?? '', 10)
  return { url, version, mcp: !(major < MCP_SINCE), changed: false }
}

/** The key is good for the plugin that answers now, and from now on for no other. Throws a sentence. */
export async function pinKey(
  at: PluginAddresses,
  key: string,
  signal: AbortSignal,
): Promise<Pick<ObsidianSettings, 'url' | 'key' | 'ca'>> {
  const plugin = await findPlugin(at, null)
  if (!plugin) {
    const message = `Obsidian isn’t answering. Open the vault where ${PLUGIN} is enabled, then try again.`
    throw new ServiceError(message)
  }
  if (!plugin.mcp) throw new ServiceError(updateNeeded(plugin.version))
  const { url } = plugin
  const ca = url === at.secure ? await authorityOf(url, signal) : null
  const accepted = await acceptsKey({ url, key, ca }, signal).catch(error => {
    if (!isCertificateProblem(codeOf(error))) throw error
    throw new ServiceError(
      `Obsidian’s certificate doesn’t match the authority it serves. In Obsidian, make a new one (Settings → ${PLUGIN} → Advanced settings), then try again.`,
    )
  })
  if (!accepted) throw new ServiceError(KEY_REJECTED)
  return { url, key, ca }
}

async function authorityOf(url: string, signal: AbortSignal): Promise<string> {
  try {
    const { status, text } = await web(url, CERTIFICATE, 'unverified', { signal })
    if (status === 200) return new X509Certificate(text).toString()
  } catch {
    if (signal.aborted) throw new ServiceError('Canceled.')
  }
  throw new ServiceError(`Couldn’t read the plugin’s certificate. Update ${PLUGIN}, then try again.`)
}

export async function acceptsKey(
  settings: Pick<ObsidianSettings, 'url' | 'key' | 'ca'>,
  signal?: AbortSignal,
): Promise<boolean> {
  const { url, key } = settings
  const root = await askRoot(url, trustOf(settings), { key, signal })
  return root?.authenticated === true
}

async function askRoot(url: string, trust: Trust, request?: Request): Promise<Root | null> {
  const { text } = await web(url, '/', trust, request)
  return objectIn<Root>(text)
}

interface Request {
  key?: string
  signal?: AbortSignal
}

function web(base: string, path: string, trust: Trust, { key, signal }: Request = {}) {
  return withTrust(trust, async ask => {
    const response = await ask(base + path, {
      headers: { accept: 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
      signal: within(REQUEST_MS, signal),
    })
    return { status: response.status, text: (await textOf(response)) ?? '' }
  })
}

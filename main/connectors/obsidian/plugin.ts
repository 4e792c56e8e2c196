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
  /** With https. */
  secure: string
  /** With http, which users may turn on in the plugin. */
  plain: string
}

export const ADDRESSES: PluginAddresses = {
  secure: 'https://127.0.0.1:27124',
  plain: 'http://127.0.0.1:27123',
}

export const PLUGIN = 'Local REST API with MCP'
const PLUGIN_ID = 'obsidian-local-rest-api'
/** Where the plugin serves the certificate of its own authority. */
const CERTIFICATE = `/${PLUGIN_ID}.crt`
/** The first major version that serves MCP. */
const MCP_SINCE = 4
const REQUEST_MS = 5000

export const KEY_REJECTED = `Obsidian rejected the key. Copy it again from Settings → ${PLUGIN}.`
export const CERTIFICATE_CHANGED =
  'The plugin answering now has another certificate than the one Plovin trusted: another vault may be open, or the plugin made a new one. Save the key again to trust it.'

export const updateNeeded = (version: string | null): string =>
  `${[PLUGIN, version].filter(Boolean).join(' ')} doesn’t serve MCP yet. Update it in Obsidian (Settings → Community plugins → Check for updates).`

/** What the plugin answers at "/". */
interface Root {
  service?: string
  authenticated?: boolean
  versions?: { self?: string }
  manifest?: { id?: string; version?: string }
}

/**
 * Finds the plugin that answers now. `changed`: it has another certificate than the one that the key was saved for. Null: there
 * is no answer.
 */
export async function findPlugin(
  addresses: PluginAddresses,
  settings: ObsidianSettings | null,
): Promise<FoundPlugin | null> {
  const ask = (url: string, trust: Trust) => askRoot(url, trust).then(root => pluginIn(root, url))
  const savedTrust = settings?.url === addresses.secure && settings.ca ? { ca: settings.ca } : null
  let changed = false
  if (savedTrust) {
    try {
      const plugin = await ask(addresses.secure, savedTrust)
      if (plugin) return plugin
    } catch (error) {
      changed = isCertificateProblem(codeOf(error))
    }
  }
  if (!savedTrust || changed) {
    const plugin = await ask(addresses.secure, 'unverified').catch(() => null)
    if (plugin) return { ...plugin, changed }
  }
  return ask(addresses.plain, 'unverified').catch(() => null)
}

/** Null: something else has answered. */
function pluginIn(root: Root | null, url: string): FoundPlugin | null {
  const { service, manifest, versions } = root ?? {}
  if (service !== 'Obsidian Local REST API' && manifest?.id !== PLUGIN_ID) return null
  const version = versions?.self || manifest?.version || null
  const major = Number.parseInt(version ?? '', 10)
  return { url, version, mcp: !(major < MCP_SINCE), changed: false }
}

/**
 * Checks the key with the plugin that answers now, and ties it to that plugin's certificate: it will be sent to no other. A
 * plugin that only answers with http has none, and `ca` is null. Throws a `ServiceError` when the key can't be used.
 */
export async function pinKey(
  addresses: PluginAddresses,
  key: string,
  signal: AbortSignal,
): Promise<Pick<ObsidianSettings, 'url' | 'key' | 'ca'>> {
  const plugin = await findPlugin(addresses, null)
  if (!plugin) {
    const message = `Obsidian isn’t answering. Open the vault where ${PLUGIN} is enabled, then try again.`
    throw new ServiceError(message)
  }
  if (!plugin.mcp) throw new ServiceError(updateNeeded(plugin.version))
  const { url } = plugin
  const ca = url === addresses.secure ? await authorityOf(url, signal) : null
  const accepted = await acceptsKey({ url, key, ca }, signal).catch(error => {
    if (!isCertificateProblem(codeOf(error))) throw error
    throw new ServiceError(
      `Obsidian’s certificate doesn’t match the authority it serves. In Obsidian, make a new one (Settings → ${PLUGIN} → Advanced settings), then try again.`,
    )
  })
  if (!accepted) throw new ServiceError(KEY_REJECTED)
  return { url, key, ca }
}

/** The certificate of the plugin's own authority, as PEM. */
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

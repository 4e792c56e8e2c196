// Which Ollama server OpenCode may use, and when. The server's key is sealed, and is sent to no other address.

import type { ModelProvider } from '../../../common/connections'
import { config } from '../../core/config'
import { remember } from '../../core/process'
import { settingsFile } from '../../core/settings-file'
import { clearSealed, readSealed } from '../../integrations'
import { ServiceError } from '../common/web'

interface OllamaSettings {
  url: string
  /** Null: the newest model that calls tools. */
  model: string | null
  /** What OpenCode runs on first. */
  primary: ModelProvider
  /** The other provider takes the turns that the first can't. */
  fallback: boolean
}

export const TOOL_ID = 'ollama'

export const ollamaFile = settingsFile<OllamaSettings>('ollama.json')

/** Null until Ollama is set up. */
export function readSettings(): OllamaSettings | null {
  const { url, model, primary, fallback } = ollamaFile.read()
  if (typeof url !== 'string' || !url) return null
  return {
    url,
    model: typeof model === 'string' && model ? model : null,
    primary: primary === 'ollama' ? 'ollama' : 'plovin_platform',
    fallback: fallback === true,
  }
}

export const addressInUse = (): string => readSettings()?.url ?? config().ollamaUrl

/** Null: the server needs no key, or the saved one is for another address. */
export async function keyFor(url: string): Promise<string | null> {
  const sealed = ((await readSealed(TOOL_ID, 'key')) ?? {}) as { key?: unknown; url?: unknown }
  if (typeof sealed.key !== 'string' || !sealed.key || sealed.url !== url) return null
  // From now on, logs have this name in place of the key.
  remember('Ollama API key', sealed.key)
  return sealed.key
}

export function forgetSettings(): void {
  ollamaFile.remove()
  clearSealed(TOOL_ID, 'key')
}

/**
 * Checks the server's address as it was typed, and completes it. People also paste that of its interface for other programs, so a "/v1" at
 * the end is taken off. Throws a `ServiceError` for whatever won't do.
 */
export function normalizeUrl(typed: string): string {
  const text = typed.trim().replace(/\/+$/, '').replace(/\/v1$/, '')
  const withScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`
  if (!URL.canParse(withScheme)) throw new ServiceError('That isn’t a valid address.')
  const url = new URL(withScheme)
  if (!/^https?:$/.test(url.protocol)) throw new ServiceError('Use an http:// or https:// address.')
  if (url.username || url.password) {
    throw new ServiceError('Leave credentials out of the address; paste an API key instead.')
  }
  if (url.search || url.hash) {
    throw new ServiceError('Use the server’s base address, without a query or fragment.')
  }
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '')
}

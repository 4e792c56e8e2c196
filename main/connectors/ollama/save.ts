// Takes what the panel sends, and keeps it when the server can do it.

import type { ModelProvider, OllamaModel } from '../../../common/connections'
import { remember } from '../../core/process'
import { clearSealed } from '../../integrations'
import { keep } from '../common/kept'
import { ServiceError } from '../common/web'
import { askVersion, listModels } from './server'
import { addressInUse, keyFor, normalizeUrl, ollamaFile, readSettings, TOOL_ID } from './settings'
import { effectiveModel, forgetModels } from './turns'

/** What is missing stays as it is. */
interface OllamaInput {
  url?: string
  key?: string
  clearKey?: boolean
  /** Null: automatic. */
  model?: string | null
  primary?: ModelProvider
  fallback?: boolean
}

/** Throws a sentence, and then nothing has changed. */
export async function saveSetup(input: unknown, signal: AbortSignal): Promise<void> {
  const current = readSettings()
  const asked = inputOf(input)
  const url = asked.url ? normalizeUrl(asked.url) : addressInUse()
  const moved = current !== null && current.url !== url
  const key = asked.clearKey ? null : (asked.key ?? (await keyFor(url)))
  const changed = !current || moved || asked.key !== undefined || asked.clearKey === true
  const server = { url, key }
  const list = () => listModels(server, signal)
  if (changed) await askVersion(server, signal)
  let models = changed ? await list() : null

  const kept = moved ? null : (current?.model ?? null)
  const model = asked.model === undefined ? kept : asked.model
  const before = current?.primary ?? 'plovin_platform'
  const primary = asked.primary ?? before
  const takesOver = primary === 'ollama' && (before !== 'ollama' || changed)
  if (asked.model || takesOver) {
    models ??= await list()
    check(models, asked.model ?? null, takesOver, model)
  }
  signal.throwIfAborted()

  if (asked.key) await keep(TOOL_ID, 'key', { key: asked.key, url })
  ollamaFile.change({ url, model, primary, fallback: asked.fallback ?? current?.fallback ?? false })
  if (!asked.key && (asked.clearKey || moved)) clearSealed(TOOL_ID, 'key')
  forgetModels()
}

function check(models: OllamaModel[], picked: string | null, takesOver: boolean, model: string | null): void {
  const found = models.find(({ name }) => name === picked)
  if (picked && !found) throw new ServiceError(`The server has no model “${picked}”.`)
  if (found && !found.toolUse) {
    const why = 'doesn’t call tools, which coding agents need. Pick another model.'
    throw new ServiceError(`“${picked}” ${why}`)
  }
  if (takesOver && !effectiveModel(models, model)) {
    throw new ServiceError('Pull a model that calls tools before making Ollama OpenCode’s provider.')
  }
}

function inputOf(input: unknown): OllamaInput {
  const { url, key, clearKey, model, primary, fallback } = (input ?? {}) as Record<string, unknown>
  const text = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined
  const typed = clearKey === true ? undefined : text(key)
  if (typed) remember('Ollama API key', typed)
  return {
    url: text(url),
    key: typed,
    clearKey: clearKey === true,
    model: model === undefined ? undefined : (text(model) ?? null),
    primary: primary === 'ollama' || primary === 'plovin_platform' ? primary : undefined,
    fallback: typeof fallback === 'boolean' ? fallback : undefined,
  }
}

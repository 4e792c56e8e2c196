// Saves the setup that the panel has sent, once the server has shown that it can do what is asked of it.

import type { ModelProvider, OllamaModel } from '../../../common/connections'
import { remember } from '../../core/process'
import { clearSealed } from '../../integrations'
import { keep } from '../common/kept'
import { ServiceError } from '../common/web'
import { askVersion, listModels } from './server'
import { addressInUse, keyFor, normalizeUrl, ollamaFile, readSettings, TOOL_ID } from './settings'
import { effectiveModel, forgetModels } from './turns'

/** What the panel sends. A field that is undefined stays as it was saved. */
interface OllamaInput {
  url?: string
  key?: string
  clearKey?: boolean
  /** Null: the application picks one. */
  model?: string | null
  primary?: ModelProvider
  fallback?: boolean
}

/** Throws a `ServiceError` when something won't do, and then nothing was saved. */
export async function saveSetup(rawInput: unknown, signal: AbortSignal): Promise<void> {
  const saved = readSettings()
  const input = inputOf(rawInput)
  const url = input.url ? normalizeUrl(input.url) : addressInUse()
  const hasMoved = saved !== null && saved.url !== url
  const key = input.clearKey ? null : (input.key ?? (await keyFor(url)))
  /** Another server, or another key to it. Whether that works is found out before it is saved. */
  const isOtherAccess = !saved || hasMoved || input.key !== undefined || input.clearKey === true

  const server = { url, key }
  const list = () => listModels(server, signal)
  if (isOtherAccess) await askVersion(server, signal)
  let models = isOtherAccess ? await list() : null

  const savedModel = hasMoved ? null : (saved?.model ?? null)
  const model = input.model === undefined ? savedModel : input.model
  const savedPrimary = saved?.primary ?? 'plovin_platform'
  const primary = input.primary ?? savedPrimary
  /** OpenCode is to run on Ollama, and hasn't done so yet with this server and this key. */
  const becomesProvider = primary === 'ollama' && (savedPrimary !== 'ollama' || isOtherAccess)
  if (input.model || becomesProvider) {
    models ??= await list()
    if (input.model) checkModel(models, input.model)
    if (becomesProvider && !effectiveModel(models, model)) {
      throw new ServiceError('Pull a model that calls tools before making Ollama OpenCode’s provider.')
    }
  }
  signal.throwIfAborted()

  if (input.key) await keep(TOOL_ID, 'key', { key: input.key, url })
  ollamaFile.change({ url, model, primary, fallback: input.fallback ?? saved?.fallback ?? false })
  // The saved key isn't wanted any more, or was for another server.
  if (!input.key && (input.clearKey || hasMoved)) clearSealed(TOOL_ID, 'key')
  forgetModels()
}

/** Throws when coding agents can't use the model that the user has picked. */
function checkModel(models: readonly OllamaModel[], pickedName: string): void {
  const picked = models.find(({ name }) => name === pickedName)
  if (!picked) throw new ServiceError(`The server has no model “${pickedName}”.`)
  if (!picked.toolUse) {
    const why = 'doesn’t call tools, which coding agents need. Pick another model.'
    throw new ServiceError(`“${pickedName}” ${why}`)
  }
}

function inputOf(input: unknown): OllamaInput {
  const { url, key, clearKey, model, primary, fallback } = (input ?? {}) as Record<string, unknown>
  const text = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined
  const typedKey = clearKey === true ? undefined : text(key)
  if (typedKey) remember('Ollama API key', typedKey)
  return {
    url: text(url),
    key: typedKey,
    clearKey: clearKey === true,
    model: model === undefined ? undefined : (text(model) ?? null),
    primary: primary === 'ollama' || primary === 'plovin_platform' ? primary : undefined,
    fallback: typeof fallback === 'boolean' ? fallback : undefined,
  }
}

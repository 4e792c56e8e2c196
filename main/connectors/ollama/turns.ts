// What OpenCode's turns run on: the provider that the user has chosen, and the model that Ollama serves for them.

import type { ModelProvider, OllamaModel } from '../../../common/connections'
import { isLoopback } from '../../core/config'
import { OS } from '../../core/platform'
import { fail, inIntegrations, ok, type Result } from '../../core/result'
import type { OpencodeModel } from '../../integrations'
import { messageOf } from '../common/status'
import { askVersion, listModels, type OllamaServer } from './server'
import { keyFor, readSettings } from './settings'

/** How long a list of models is taken for a turn without asking for it again. */
const MODELS_TTL_MS = 60_000

/** The providers that a turn of OpenCode may run on. `order` has the one first that is tried first. */
export function providerPlan(): { order: ModelProvider[]; primary: ModelProvider; fallback: boolean } {
  const { primary, fallback } = readSettings() ?? { primary: 'plovin_platform', fallback: false }
  const other = primary === 'ollama' ? 'plovin_platform' : 'ollama'
  return { order: fallback ? [primary, other] : [primary], primary, fallback }
}

export interface OllamaTurnTarget {
  /** Where the server's OpenAI-compatible interface is. */
  baseURL: string
  url: string
  model: string
  key: string | null
  /** The model runs on this machine. */
  local: boolean
}

/** What a turn needs to run on Ollama. */
export async function turnTarget(): Promise<Result<OllamaTurnTarget>> {
  const settings = readSettings()
  if (!settings) {
    return fail('not_set_up', `Ollama isn’t set up on ${OS.thisDevice}. Set it up in Integrations.`, {
      way: inIntegrations('ollama'),
    })
  }
  const { url } = settings
  const server = { url, key: await keyFor(url) }
  try {
    await askVersion(server)
    const model = effectiveModel(await recentModels(server), settings.model)
    if (!model) {
      const message = 'Ollama has no model that calls tools. Pull one, such as qwen3-coder or gpt-oss.'
      return fail('no_model', message)
    }
    const local = isLoopback(url) && !model.cloud
    return ok({ baseURL: `${url}/v1`, url, model: model.name, key: server.key, local })
  } catch (error) {
    return fail('not_available', messageOf(error))
  }
}

/** The model that turns use: the chosen one if it calls tools, else the first that does. Null: there is none. */
export function effectiveModel(models: readonly OllamaModel[], chosen: string | null): OllamaModel | null {
  const usableModels = models.filter(({ toolUse }) => toolUse)
  return usableModels.find(({ name }) => name === chosen) ?? usableModels[0] ?? null
}

/** What OpenCode would run on now. `platformModel` is the one of the Plovin Platform; null when that can't be used. */
export async function opencodeRunsOn(platformModel: string | null): Promise<OpencodeModel> {
  const { order, primary } = providerPlan()
  for (const provider of order) {
    if (provider === 'plovin_platform') {
      if (platformModel) return { provider, model: platformModel }
      continue
    }
    const target = await turnTarget()
    if (target.ok) return { provider, model: `ollama/${target.data.model}` }
  }
  return { provider: primary, model: null }
}

// ── The last list of models ──────────────────────────────────────────────────────────────────────────────────────

let lastList: { at: number; url: string; models: OllamaModel[] } | null = null

export const forgetModels = (): void => {
  lastList = null
}

export async function readModels(server: OllamaServer): Promise<OllamaModel[]> {
  const models = await listModels(server)
  lastList = { at: Date.now(), url: server.url, models }
  return models
}

const recentModels = async (server: OllamaServer) =>
  lastList?.url === server.url && Date.now() - lastList.at < MODELS_TTL_MS
    ? lastList.models
    : readModels(server)

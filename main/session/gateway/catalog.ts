// The models that the gateway serves, with their prices, and which of them do for coding agents.

import { redact } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { within } from '../../core/time-limit'
import { onSessionChange } from '../id-token'
import { gatewayKey, gatewayUrl } from './key'

export interface GatewayModel {
  id: string
  type: string | null
  contextWindow: number | null
  group: string | null
  /** Whether it can call tools, and how well. */
  toolUse: boolean
  toolQuality: string | null
  capabilities: string[]
  pricing: ModelPricing | null
}

/** US dollars for a million tokens. */
export interface ModelPricing {
  input: number
  output: number
  cacheRead: number | null
  cacheWrite: number | null
}

/** The account may not use the gateway, whichever model it asks for. */
export const ACCOUNT_REFUSED = 'account_refused'
/** The statuses by which the gateway refuses an account. */
const REFUSALS: ReadonlySet<number> = new Set([401, 402, 403])

/** For so long the catalog isn't asked for again. */
const CATALOG_MS = 5 * 60_000
const REQUEST_MS = 15_000

let catalog: { at: number; models: GatewayModel[] } | null = null

onSessionChange(() => {
  catalog = null
})

/** `refresh`: asks the gateway even when the catalog was read a moment ago. */
export async function fetchCatalog({ refresh = false } = {}): Promise<Result<GatewayModel[]>> {
  if (!refresh && catalog && Date.now() - catalog.at < CATALOG_MS) return ok(catalog.models)
  const response = await askForModels()
  if (!response.ok) return response
  const { ok: isListed, status } = response.data
  const body = await response.data.json().catch(() => null)
  if (REFUSALS.has(status)) {
    const reason = textOf(body?.error?.message)
    return fail(
      ACCOUNT_REFUSED,
      redact(reason ?? `The Plovin Platform refused this account (HTTP ${status}).`),
    )
  }
  if (!isListed || !body) {
    return fail('service_unavailable', `The Plovin Platform couldn’t list its models (HTTP ${status}).`)
  }
  const rows: unknown[] = [body, body.data].find(Array.isArray) ?? []
  catalog = { at: Date.now(), models: rows.map(toModel).filter(model => model !== null) }
  return ok(catalog.models)
}

/** When the key is refused it may be an old one. Then it is fetched anew, and the gateway asked once more. */
async function askForModels(refresh = false): Promise<Result<Response>> {
  const key = await gatewayKey({ refresh })
  if (!key.ok) return key
  try {
    const response = await fetch(`${gatewayUrl()}/models-list`, {
      headers: { authorization: `Bearer ${key.data}` },
      signal: within(REQUEST_MS),
    })
    return response.status === 401 && !refresh ? askForModels(true) : ok(response)
  } catch {
    return fail('network_error', 'Couldn’t reach the Plovin Platform to list its models.')
  }
}

export async function modelPricing(id: string): Promise<ModelPricing | null> {
  const models = await fetchCatalog()
  return (models.ok && models.data.find(model => model.id === id)?.pricing) || null
}

/** A model out of the gateway's list. Null when it has no id. */
export function toModel(item: unknown): GatewayModel | null {
  const row = (item ?? {}) as Record<string, unknown>
  const id = textOf(row.id)
  if (!id) return null
  return {
    id,
    type: textOf(row.type) ?? textOf(row.model_type),
    contextWindow: typeof row.context_window === 'number' ? row.context_window : null,
    group: textOf(row.model_group),
    toolUse: row.supports_tool_use === true,
    toolQuality: textOf(row.tool_use_quality),
    capabilities: Array.isArray(row.capabilities)
      ? row.capabilities.filter(capability => typeof capability === 'string')
      : [],
    pricing: pricingOf(row),
  }
}

const textOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : null)

function pricingOf(row: Record<string, unknown>): ModelPricing | null {
  const input = perMillion(row.input_cost_per_token)
  const output = perMillion(row.output_cost_per_token)
  if (input === null || output === null) return null
  return {
    input,
    output,
    cacheRead: perMillion(row.cache_read_input_token_cost),
    cacheWrite: perMillion(row.cache_creation_input_token_cost),
  }
}

const perMillion = (cost: unknown) =>
  typeof cost === 'number' && Number.isFinite(cost) && cost >= 0 ? Number((cost * 1e6).toFixed(6)) : null

// ── Coding agents ────────────────────────────────────────────────────────────────────────────────────────────────

const NOT_CHAT = /image|embed|audio|transcri|speech|tts|whisper|rerank|moderation|vision-only/i

/** The models that can draw logos. The first one that the gateway has is used. */
export const IMAGE_MODELS = ['gpt-image-2', 'gpt-image-1.5']

/** How well a model calls tools, by the gateway's word for it. */
const QUALITY: Readonly<Record<string, number>> = {
  excellent: 5,
  very_high: 5,
  high: 4,
  good: 3,
  medium: 2,
  moderate: 2,
  basic: 1,
  low: 1,
}

/** The models that can write code, the best first. */
export const codingModels = (models: readonly GatewayModel[]): GatewayModel[] =>
  models
    .filter(({ toolUse, type, id }) => toolUse && !NOT_CHAT.test(`${type ?? ''} ${id}`))
    .sort(byUsefulness)

/** First the model that calls tools better, then the one that reads more at once, then by name. */
function byUsefulness(one: GatewayModel, other: GatewayModel): number {
  const qualityDifference = qualityOf(other) - qualityOf(one)
  if (qualityDifference) return qualityDifference
  const windowDifference = (other.contextWindow ?? 0) - (one.contextWindow ?? 0)
  if (windowDifference) return windowDifference
  return one.id < other.id ? -1 : 1
}

const qualityOf = ({ toolQuality }: GatewayModel) =>
  QUALITY[(toolQuality ?? '').toLowerCase().replace(/[\s-]+/g, '_')] ?? 0

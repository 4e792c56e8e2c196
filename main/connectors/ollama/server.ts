// Asks an Ollama server for its version and its models. Every failure is a `ServiceError` with a sentence for the user.

import type { OllamaModel } from '../../../common/connections'
import { isLoopback } from '../../core/config'
import { OS } from '../../core/platform'
import { firstNonEmpty } from '../../core/process'
import { exchange, ServiceError, type WebRequest, wordOf } from '../common/web'

const PING_TIMEOUT_MS = 3000
const LIST_TIMEOUT_MS = 8000
const SHOW_TIMEOUT_MS = 8000

export interface OllamaServer {
  url: string
  key: string | null
}

/** A model in the server's list. */
interface Tag {
  name?: string
  model?: string
  digest?: string
  size?: number
  modified_at?: string
  remote_host?: string
  details?: { family?: string; parameter_size?: string; quantization_level?: string }
}

/** What the server answers about a single model. */
interface Details {
  capabilities?: unknown
  model_info?: Record<string, unknown>
}

/** Throws when the server doesn't answer. Null: its answer names no version. */
export async function askVersion(server: OllamaServer, signal?: AbortSignal): Promise<string | null> {
  const answer = await call<{ version?: string }>(server, '/api/version', {
    timeoutMs: PING_TIMEOUT_MS,
    signal,
  })
  return wordOf(answer.version)
}

/** Models that call tools come first, and the newest among them. */
export async function listModels(server: OllamaServer, signal?: AbortSignal): Promise<OllamaModel[]> {
  const answer = await call<{ models?: Tag[] }>(server, '/api/tags', { timeoutMs: LIST_TIMEOUT_MS, signal })
  const models = await Promise.all(
    (answer.models ?? []).filter(Boolean).map(tag => modelOf(server, tag, signal)),
  )
  const modifiedTime = ({ modifiedAt }: OllamaModel) => Date.parse(modifiedAt ?? '') || 0
  return models
    .filter(({ name }) => name)
    .sort(
      (one, other) =>
        Number(other.toolUse) - Number(one.toolUse) ||
        modifiedTime(other) - modifiedTime(one) ||
        one.name.localeCompare(other.name),
    )
}

/**
 * The context, in tokens, that the server gives the model now. It is decided when the model is loaded into memory. Null: it isn't
 * loaded, or the server is an older one, which doesn't tell.
 */
export async function loadedContext(server: OllamaServer, model: string): Promise<number | null> {
  const request = { timeoutMs: PING_TIMEOUT_MS }
  const running = await call<{ models?: (Tag & { context_length?: unknown })[] }>(server, '/api/ps', request)
  const loaded = (running.models ?? []).find(each => each?.name === model || each?.model === model)
  return positive(loaded?.context_length) ? loaded.context_length : null
}

/** By address, name and digest: a model that has changed is asked about again. */
const detailsCache = new Map<string, Details>()

async function modelOf(server: OllamaServer, tag: Tag, signal?: AbortSignal): Promise<OllamaModel> {
  const name = wordOf(tag.name) ?? wordOf(tag.model) ?? ''
  const { capabilities, model_info } = (name && (await detailsOf(server, name, tag, signal))) || {}
  const { family, parameter_size, quantization_level } = tag.details ?? {}
  const cloud = Boolean(tag.remote_host) || /[-:]cloud$/.test(name)
  return {
    name,
    family: wordOf(family),
    parameterSize: wordOf(parameter_size),
    quantization: wordOf(quantization_level),
    sizeBytes: !cloud && positive(tag.size) ? tag.size : null,
    contextWindow: contextOf(model_info ?? {}),
    toolUse: Array.isArray(capabilities) && capabilities.includes('tools'),
    cloud,
    modifiedAt: wordOf(tag.modified_at),
  }
}

async function detailsOf(server: OllamaServer, model: string, { digest = '' }: Tag, signal?: AbortSignal) {
  const id = [server.url, model, digest].join('|')
  const cached = detailsCache.get(id)
  if (cached) return cached
  const request = { body: { model }, timeoutMs: SHOW_TIMEOUT_MS, signal }
  const details = await call<Details>(server, '/api/show', request).catch(() => null)
  if (details) detailsCache.set(id, details)
  return details
}

const positive = (value: unknown): value is number => typeof value === 'number' && value > 0

/** The longest context of a model, in tokens. It stands under the name of the model's architecture: "llama.context_length" */
function contextOf(info: Record<string, unknown>): number | null {
  const ofArchitecture = info[`${info['general.architecture']}.context_length`]
  if (positive(ofArchitecture)) return ofArchitecture
  const lengths = Object.entries(info).filter(([name]) => name.endsWith('.context_length'))
  return lengths.map(([, value]) => value).find(positive) ?? null
}

type Request = Pick<WebRequest, 'signal'> & { body?: object; timeoutMs: number }

/** Answers the server's JSON, and throws for everything else. */
async function call<T>(server: OllamaServer, path: string, request: Request): Promise<T> {
  const { url, key } = server
  const { status, text, json } = await answerOf<T>(server, path, request)
  if (status === 401 || status === 403) {
    throw new ServiceError(
      key ? `The server at ${url} rejected the API key.` : `The server at ${url} asks for an API key.`,
    )
  }
  if (status < 200 || status >= 300) {
    const { error } = (json ?? {}) as { error?: unknown }
    const reason = json === null ? firstNonEmpty(text) : error && String(error)
    throw new ServiceError(reason ? `Ollama answered ${status}: ${reason}.` : `Ollama answered ${status}.`)
  }
  if (typeof json !== 'object' || json === null || Array.isArray(json)) {
    throw new ServiceError(`What answers at ${url} isn’t Ollama (no JSON from ${path}).`)
  }
  return json
}

/** Makes the request. When there is no answer, the error says how to start the server. */
async function answerOf<T>(server: OllamaServer, path: string, request: Request) {
  const { url, key } = server
  const { body, timeoutMs, signal } = request
  try {
    return await exchange<T>(url + path, {
      method: body ? 'POST' : 'GET',
      headers: {
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
        ...(key && { authorization: `Bearer ${key}` }),
      },
      body: body && JSON.stringify(body),
      timeoutMs,
      signal,
    })
  } catch (error) {
    const { unreachable, cause } = error as ServiceError
    if (!unreachable) throw error
    const hasTimedOut = (cause as Error).name === 'TimeoutError'
    const message = hasTimedOut
      ? `Ollama at ${url} didn’t answer within ${timeoutMs / 1000} s.`
      : notAnswering(url)
    throw new ServiceError(message, { unreachable, cause })
  }
}

function notAnswering(url: string): string {
  if (!isLoopback(url)) {
    return `Nothing answers at ${url}. Check the address, and that the server is up and reachable from ${OS.thisDevice}.`
  }
  return OS.family === 'linux'
    ? `Ollama isn’t running at ${url}. Start it with “ollama serve” (or “systemctl start ollama”).`
    : `Ollama isn’t running at ${url}. Open the Ollama app to start it.`
}

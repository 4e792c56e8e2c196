// What an Ollama server says of itself and its models. Every failure is a sentence.

import { isLoopback } from '../../core/config'
import { OS } from '../../core/platform'
import { firstNonEmpty } from '../../core/process'
import { ServiceError, webRequest } from '../common/web'

const PING_TIMEOUT_MS = 3000
const LIST_TIMEOUT_MS = 8000
const SHOW_TIMEOUT_MS = 8000

export interface OllamaServer {
  url: string
  key: string | null
}

export interface OllamaModel {
  name: string
  family: string | null
  /** "7B" */
  parameterSize: string | null
  /** "Q4_K_M" */
  quantization: string | null
  /** Null for one that runs in Ollama's cloud. */
  sizeBytes: number | null
  /** In tokens. */
  contextWindow: number | null
  toolUse: boolean
  cloud: boolean
  modifiedAt: string | null
}

interface Tag {
  name?: string
  model?: string
  digest?: string
  size?: number
  modified_at?: string
  remote_host?: string
  details?: { family?: string; parameter_size?: string; quantization_level?: string }
}

interface Details {
  capabilities?: string[]
  model_info?: Record<string, unknown>
}

/** Null when the server doesn't say. */
export async function askVersion(server: OllamaServer, signal?: AbortSignal): Promise<string | null> {
  const answer = await call<{ version?: string }>(server, '/api/version', {
    timeoutMs: PING_TIMEOUT_MS,
    signal,
  })
  return answer?.version || null
}

/** Those that call tools come first, and the newest among them. */
export async function listModels(server: OllamaServer, signal?: AbortSignal): Promise<OllamaModel[]> {
  const answer = await call<{ models?: Tag[] }>(server, '/api/tags', { timeoutMs: LIST_TIMEOUT_MS, signal })
  const models = await Promise.all((answer?.models ?? []).map(tag => modelOf(server, tag, signal)))
  const age = ({ modifiedAt }: OllamaModel) => Date.parse(modifiedAt ?? '') || 0
  return models
    .filter(({ name }) => name)
    .sort((a, b) => Number(b.toolUse) - Number(a.toolUse) || age(b) - age(a) || a.name.localeCompare(b.name))
}

/** By address, name and digest: a model that has changed is asked about again. */
const known = new Map<string, Details>()

async function modelOf(server: OllamaServer, tag: Tag, signal?: AbortSignal): Promise<OllamaModel> {
  const name = tag.name || tag.model || ''
  const { capabilities, model_info } = (name && (await detailsOf(server, name, tag, signal))) || {}
  const { family, parameter_size, quantization_level } = tag.details ?? {}
  const cloud = Boolean(tag.remote_host) || /[-:]cloud$/.test(name)
  return {
    name,
    family: family || null,
    parameterSize: parameter_size || null,
    quantization: quantization_level || null,
    sizeBytes: !cloud && positive(tag.size) ? tag.size : null,
    contextWindow: contextOf(model_info ?? {}),
    toolUse: capabilities?.includes('tools') ?? false,
    cloud,
    modifiedAt: tag.modified_at ?? null,
  }
}

async function detailsOf(server: OllamaServer, model: string, { digest = '' }: Tag, signal?: AbortSignal) {
  const id = [server.url, model, digest].join('|')
  const before = known.get(id)
  if (before) return before
  const request = { body: { model }, timeoutMs: SHOW_TIMEOUT_MS, signal }
  const details = await call<Details>(server, '/api/show', request).catch(() => null)
  if (details) known.set(id, details)
  return details
}

const positive = (value: unknown): value is number => typeof value === 'number' && value > 0

function contextOf(info: Record<string, unknown>): number | null {
  const own = info[`${info['general.architecture']}.context_length`]
  if (positive(own)) return own
  const lengths = Object.entries(info).filter(([name]) => name.endsWith('.context_length'))
  return lengths.map(([, value]) => value).find(positive) ?? null
}

interface Request {
  body?: object
  timeoutMs: number
  signal?: AbortSignal
}

async function call<T>(server: OllamaServer, path: string, request: Request): Promise<T | null> {
  const { url, key } = server
  const { body, timeoutMs, signal } = request
  const { status, ok, text } = await answerOf(server, path, {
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
  if (status === 401 || status === 403) {
    throw new ServiceError(
      key ? `The server at ${url} rejected the API key.` : `The server at ${url} asks for an API key.`,
    )
  }
  const answer = parsed(text)
  if (!ok) {
    const { error } = (answer ?? {}) as { error?: unknown }
    const reason = answer === undefined ? firstNonEmpty(text) : error && String(error)
    throw new ServiceError(`Ollama answered ${status}${reason ? `: ${reason}` : ''}.`)
  }
  if (answer === undefined)
    throw new ServiceError(`What answers at ${url} isn’t Ollama (no JSON from ${path}).`)
  return answer as T | null
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The time limit holds until the answer is there as a whole. */
async function answerOf({ url }: OllamaServer, path: string, request: Parameters<typeof webRequest>[1]) {
  try {
    const response = await webRequest(url + path, request)
    return { status: response.status, ok: response.ok, text: await response.text() }
  } catch (error) {
    if (request?.signal?.aborted) throw new ServiceError('Canceled.')
    const { cause = error } = error as Error
    if ((cause as Error).name === 'TimeoutError') {
      const limit = `within ${request!.timeoutMs! / 1000} s`
      throw new ServiceError(`Ollama at ${url} didn’t answer ${limit}.`, { unreachable: true, cause })
    }
    throw new ServiceError(notAnswering(url), { unreachable: true, cause })
  }
}

function notAnswering(url: string): string {
  if (!isLoopback(url))
    return `Nothing answers at ${url}. Check the address, and that the server is up and reachable from ${OS.thisDevice}.`
  return OS.family === 'linux'
    ? `Ollama isn’t running at ${url}. Start it with “ollama serve” (or “systemctl start ollama”).`
    : `Ollama isn’t running at ${url}. Open the Ollama app to start it.`
}

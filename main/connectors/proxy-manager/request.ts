// One request to Nginx Proxy Manager's interface, and how it fails: the log of a deployment shows both.

import { ServiceError, webRequest } from '../common/web'

const TIMEOUT_MS = 15_000

interface Failure {
  /** Nobody answered, or only something on the way. */
  network?: boolean
  status?: number
  request?: string
  /** Where in the network code it failed. */
  frame?: string
}

export class ProxyError extends Error {
  readonly network: boolean
  readonly status?: number
  /** "GET https://proxy.example.com/api/nginx/proxy-hosts" */
  readonly request?: string
  readonly frame?: string

  constructor(message: string, { network = false, status, request, frame }: Failure = {}) {
    super(message)
    this.network = network
    this.status = status
    this.request = request
    this.frame = frame
  }
}

/** Gets each request before it is sent, as the error has it. */
export type OnRequest = (request: string) => void

interface Options {
  method?: 'GET' | 'POST' | 'PUT'
  token?: string
  body?: unknown
  signal?: AbortSignal
  timeoutMs?: number
  onRequest?: OnRequest
}

/** Undefined for an empty answer. */
export async function req<T>(base: string, path: string, options: Options = {}): Promise<T> {
  const { method = 'GET', token, body, signal, timeoutMs = TIMEOUT_MS, onRequest } = options
  const url = base + path
  const request = `${method} ${url}`
  onRequest?.(request)
  try {
    const response = await webRequest(url, {
      method,
      headers: {
        accept: 'application/json',
        ...(body !== undefined && { 'content-type': 'application/json' }),
        ...(token && { authorization: `Bearer ${token}` }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal,
      timeoutMs,
    })
    return read<T>(await response.text(), response, request)
  } catch (error) {
    if (error instanceof ProxyError) throw error
    if (signal?.aborted) throw new ProxyError('Canceled.', { request })
    throw noAnswer(error, new URL(url).host, request, timeoutMs)
  }
}

function read<T>(text: string, { ok, status, statusText }: Response, request: string): T {
  const answer = parsed(text)
  if (ok && answer !== NO_JSON) return answer as T
  const { error } = (answer ?? {}) as { error?: { message?: unknown } }
  const reason = ok ? 'something else than Nginx Proxy Manager answered' : `${status} ${statusText}`.trim()
  const message = `${request} → ${status}: ${error?.message || reason}`
  throw new ProxyError(message, { network: status >= 502, status, request })
}

const NO_JSON = Symbol()

function parsed(text: string): unknown {
  if (!text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return NO_JSON
  }
}

function noAnswer(error: unknown, host: string, request: string, timeoutMs: number): ProxyError {
  const failed = (error instanceof ServiceError ? error.cause : error) as Error
  if (failed.name === 'TimeoutError') {
    const message = `connect ETIMEDOUT ${host} (no answer in ${timeoutMs / 1000} s)`
    return new ProxyError(message, { network: true, request })
  }
  const { message, stack } = (failed.cause ?? failed) as Error
  const frame = /^\s*(at .+)$/m.exec(stack ?? '')?.[1]
  return new ProxyError(message || `Couldn’t reach ${host}`, { network: true, request, frame })
}

// One request to Nginx Proxy Manager's interface, and how it fails: the log of a deployment shows both.

import { exchange, type WebAnswer, wordOf } from '../common/web'

const TIMEOUT_MS = 15_000

interface Failure {
  /** Nobody answered, or only something on the way. */
  network?: boolean
  status?: number
  request?: string
  /** Where in the network code it failed. */
  frame?: string
  refused?: boolean
}

export class ProxyError extends Error {
  readonly network: boolean
  readonly status?: number
  /** "GET https://proxy.example.com/api/nginx/proxy-hosts" */
  readonly request?: string
  readonly frame?: string
  /** The saved login isn't taken. */
  readonly refused: boolean

  constructor(message: string, { network = false, status, request, frame, refused = false }: Failure = {}) {
    super(message)
    this.network = network
    this.status = status
    this.request = request
    this.frame = frame
    this.refused = refused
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
    const answer = await exchange<T>(url, {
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
    return read(answer, request)
  } catch (error) {
    if (error instanceof ProxyError) throw error
    if (signal?.aborted) throw new ProxyError('Canceled.', { request })
    throw noAnswer(error, new URL(url).host, request, timeoutMs)
  }
}

function read<T>({ status, statusText, text, json }: WebAnswer<T>, request: string): T {
  const ok = status >= 200 && status < 300
  if (ok && (json !== null || !text)) return (json ?? undefined) as T
  const { error, debug } = (json ?? {}) as { error?: { message?: unknown }; debug?: unknown }
  const reason = ok ? 'something else than Nginx Proxy Manager answered' : `${status} ${statusText}`.trim()
  const message = `${request} → ${status}: ${messageInStack(debug) || (wordOf(error?.message) ?? reason)}`
  throw new ProxyError(message, { network: status >= 502, status, request })
}

/** Frames, and lines that say nothing of this failure. */
const NOISE =
  /^\s*(?:at |Saving debug log|Ask for help|See the logfile|An unexpected error|Command failed|certbot )|^\s*$/

/** What a program said that was run there: "Internal Error" is all that the answer itself says then. */
function messageInStack(debug: unknown): string {
  const { stack } = (debug ?? {}) as { stack?: unknown }
  const lines = Array.isArray(stack) ? stack.map(String) : typeof stack === 'string' ? stack.split('\n') : []
  const words = lines.map(line => line.replace(/^\w*Error: ?/, '')).filter(line => !NOISE.test(line))
  return wordOf(words.join(' ')) ?? ''
}

function noAnswer(error: unknown, host: string, request: string, timeoutMs: number): ProxyError {
  const { cause = error } = error as Error
  const failed = cause as Error
  if (failed.name === 'TimeoutError') {
    const message = `connect ETIMEDOUT ${host} (no answer in ${timeoutMs / 1000} s)`
    return new ProxyError(message, { network: true, request })
  }
  const { message, stack } = (failed.cause ?? failed) as Error
  const frame = /^\s*(at .+)$/m.exec(stack ?? '')?.[1]
  return new ProxyError(message || `Couldn’t reach ${host}`, { network: true, request, frame })
}

// Makes the requests to Nginx Proxy Manager's interface. Errors name the request that has failed, for the log of a deployment.

import { exchange, type WebAnswer, wordOf } from '../common/web'

const TIMEOUT_MS = 15_000

interface Failure {
  network?: boolean
  status?: number
  request?: string
  frame?: string
  refused?: boolean
}

export class ProxyError extends Error {
  /** Nothing has answered, or only something on the way there, such as nginx. It may pass by itself. */
  readonly network: boolean
  /** The HTTP status of the answer. */
  readonly status?: number
  /** "GET https://proxy.example.com/api/nginx/proxy-hosts" */
  readonly request?: string
  /** Where in Node.js's network code it failed: "at TCPConnectWrap.afterConnect …" */
  readonly frame?: string
  /** Nginx Proxy Manager doesn't take the saved login. */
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

/** Is called with each request before it is sent: "GET https://proxy.example.com/api/nginx/proxy-hosts" */
export type OnRequest = (request: string) => void

interface Options {
  method?: 'GET' | 'POST' | 'PUT'
  token?: string
  body?: unknown
  signal?: AbortSignal
  timeoutMs?: number
  onRequest?: OnRequest
}

/** Answers undefined when the answer is empty. */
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

/** Lines of a stack that say nothing of the failure. */
const NOISE =
  /^\s*(?:at |Saving debug log|Ask for help|See the logfile|An unexpected error|Command failed|certbot )|^\s*$/

/**
 * When a program has failed that Nginx Proxy Manager runs, its message is only in the answer's stack: the answer's own message is
 * "Internal Error".
 */
function messageInStack(debug: unknown): string {
  const { stack } = (debug ?? {}) as { stack?: unknown }
  const words = linesOf(stack)
    .map(line => line.replace(/^\w*Error: ?/, ''))
    .filter(line => !NOISE.test(line))
  return wordOf(words.join(' ')) ?? ''
}

/** Some versions send the stack as a list, others as one text. */
function linesOf(stack: unknown): string[] {
  if (Array.isArray(stack)) return stack.map(String)
  return typeof stack === 'string' ? stack.split('\n') : []
}

function noAnswer(error: unknown, host: string, request: string, timeoutMs: number): ProxyError {
  // `exchange` wraps the error of `fetch`, which wraps the one of the network.
  const { cause = error } = error as Error
  const fetchError = cause as Error
  if (fetchError.name === 'TimeoutError') {
    const message = `connect ETIMEDOUT ${host} (no answer in ${timeoutMs / 1000} s)`
    return new ProxyError(message, { network: true, request })
  }
  const { message, stack } = (fetchError.cause ?? fetchError) as Error
  const frame = /^\s*(at .+)$/m.exec(stack ?? '')?.[1]
  return new ProxyError(message || `Couldn’t reach ${host}`, { network: true, request, frame })
}

// The updater's requests. Each has a few attempts with a time limit, and no answer is read further than it may be long.

import { setTimeout as pause } from 'node:timers/promises'
import { certificateProblem, codeOf } from '../../common/node/trust'
import { statusMayPass } from '../core/may-pass'
import { retry } from '../core/retry'
import { asFailure, cancelled, UpdateFailure } from './failures'

export interface UpdateLog {
  info(message: string): void
  warn(message: string): void
  error(message: string): void
}

/** What the updater needs from outside. Tests replace it, so that they need neither a network nor time. */
export interface UpdateTransport {
  fetch: typeof fetch
  /** Ends early when the signal fires. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>
  log: UpdateLog
}

export const sleep: UpdateTransport['sleep'] = (ms, signal) =>
  pause(ms, undefined, { signal, ref: false }).catch(() => {})

interface RetryLimits {
  maxAttempts: number
  retryBaseMs: number
  signal?: AbortSignal
}

export interface RequestOptions extends RetryLimits {
  timeoutMs: number
  headers?: Record<string, string>
}

const MAX_RETRY_AFTER_MS = 60_000
const MAX_JSON_BYTES = 1_048_576

export function statusFailure(response: Response, address: string): UpdateFailure {
  const { status, statusText, headers } = response
  const retryable = statusMayPass(status)
  return new UpdateFailure('http', `${address} answered ${[status, statusText].join(' ').trim()}`, {
    status,
    retryable,
    retryAfterMs: retryable ? retryAfter(headers.get('retry-after'), Date.now()) : undefined,
  })
}

/** How long a server asks to wait, in ms. Its header holds seconds, or a date. */
function retryAfter(header: string | null, now: number): number | undefined {
  if (!header) return undefined
  const ms = Number.isNaN(Number(header)) ? Date.parse(header) - now : Number(header) * 1000
  return Number.isFinite(ms) && ms >= 0 ? Math.min(ms, MAX_RETRY_AFTER_MS) : undefined
}

/** Why a request failed. When it was ended by `signal`, the reason for that counts, and not the error that followed. */
export function thrownFailure(thrown: unknown, signal: AbortSignal): UpdateFailure {
  if (signal.reason instanceof UpdateFailure) return signal.reason
  if (thrown instanceof UpdateFailure) return thrown
  const { message, cause } = thrown instanceof Error ? thrown : { message: String(thrown), cause: null }
  const reason = certificateProblem(cause) ?? codeOf(cause)
  return new UpdateFailure('network', reason ? `${message} (${reason})` : message, { cause: thrown })
}

/** A signal that fires after so many ms, or together with `userSignal`. Call `clear` after the attempt, however that ended. */
function deadline(ms: number, label: string, userSignal?: AbortSignal) {
  const limit = new AbortController()
  const seconds = Math.round(ms / 1000)
  const timer = setTimeout(() => {
    limit.abort(new UpdateFailure('timeout', `${label} took longer than ${seconds} s`))
  }, ms)
  const cancel = () => limit.abort(cancelled())
  if (userSignal?.aborted) cancel()
  else userSignal?.addEventListener('abort', cancel, { once: true })
  return {
    signal: limit.signal,
    clear() {
      clearTimeout(timer)
      userSignal?.removeEventListener('abort', cancel)
    },
  }
}

/** The size of the file that a server sends. Null when it doesn't say, or sends the file compressed: then its length is another. */
export function declaredSize({ headers }: Response): number | null {
  const isCompressed = !['identity', null].includes(headers.get('content-encoding'))
  if (isCompressed) return null
  return Number(headers.get('content-length')) || null
}

async function readCapped(response: Response, limit: number): Promise<Buffer> {
  const declared = Number(response.headers.get('content-length'))
  if (declared > limit) {
    const message = `The answer is ${declared} bytes, more than ${limit} allowed.`
    throw new UpdateFailure('invalid_response', message)
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    // Leaving the loop also ends the download.
    if (size > limit) throw new UpdateFailure('invalid_response', `The answer is more than ${limit} bytes.`)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Makes a few attempts, with longer and longer pauses. `label` says in the log what is tried. */
export async function withRetry<T>(
  label: string,
  { maxAttempts, retryBaseMs, signal }: RetryLimits,
  { sleep, log }: Pick<UpdateTransport, 'sleep' | 'log'>,
  attempt: (number: number) => Promise<T>,
): Promise<T> {
  let attempts = 1
  const afterError = (thrown: unknown, number: number) => {
    attempts = number
    const { retryable, retryAfterMs, code, message } = asFailure(thrown)
    if (!retryable || number >= maxAttempts) return null
    const ms = retryAfterMs ?? retryBaseMs * 2 ** (number - 1)
    const next = `attempt ${number + 1} of ${maxAttempts} in ${ms} ms`
    log.warn(`${label} failed (${code}: ${message}); ${next}`)
    return ms
  }
  return retry(attempt, { afterError, signal, sleep }).catch(thrown => {
    if (signal?.aborted) throw cancelled()
    const failure = asFailure(thrown)
    throw attempts === 1 ? failure : afterAttempts(failure, attempts)
  })
}

const afterAttempts = (failure: UpdateFailure, attempts: number) =>
  new UpdateFailure(failure.code, `${failure.message} (failed ${attempts} times)`, {
    status: failure.status,
    retryable: failure.retryable,
    cause: failure,
  })

/** Sends a request. `read` gets a successful answer, and the address that it came from after all redirects. */
function request<T>(
  method: 'GET' | 'HEAD',
  address: string,
  options: RequestOptions,
  http: UpdateTransport,
  read: (response: Response, url: string) => Promise<T>,
): Promise<T> {
  const label = `${method} ${address}`
  return withRetry(label, options, http, async () => {
    const { signal, clear } = deadline(options.timeoutMs, label, options.signal)
    try {
      const headers = { 'cache-control': 'no-cache', ...options.headers }
      const response = await http.fetch(address, { method, headers, redirect: 'follow', signal })
      if (!response.ok) {
        await response.body?.cancel().catch(() => {})
        throw statusFailure(response, address)
      }
      return await read(response, response.url || address)
    } catch (thrown) {
      throw thrownFailure(thrown, signal)
    } finally {
      clear()
    }
  })
}

export const getJson = (
  address: string,
  options: RequestOptions & { parseJson?: (text: string) => unknown },
  http: UpdateTransport,
): Promise<{ body: unknown; url: string }> =>
  request('GET', address, options, http, async (response, url) => {
    const text = (await readCapped(response, MAX_JSON_BYTES)).toString('utf8')
    try {
      return { body: (options.parseJson ?? JSON.parse)(text), url }
    } catch {
      throw new UpdateFailure('invalid_response', `${address} didn't answer with JSON.`)
    }
  })

/** Asks only for the size of a file, and for its address after all redirects. */
export const head = (
  address: string,
  options: RequestOptions,
  http: UpdateTransport,
): Promise<{ size: number | null; url: string }> =>
  request('HEAD', address, options, http, async (response, url) => {
    await response.body?.cancel().catch(() => {})
    return { size: declaredSize(response), url }
  })

// Requests to the services that users bring along. Whatever goes wrong on the way comes back as one error with a
// sentence, and says whether the service was reached at all.

import { jsonIn } from '../../../common/json'
import { certificateProblem, codeOf } from '../../../common/node/trust'
import { shortened } from '../../core/process'
import { Failed, newFailure, type WayOn } from '../../core/result'
import { within } from '../../core/time-limit'

const TIMEOUT_MS = 12_000

/** The message is a whole sentence for the user. */
export class ServiceError extends Failed {
  /** Nobody answered. */
  readonly unreachable: boolean

  constructor(
    message: string,
    { unreachable = false, cause, way }: { unreachable?: boolean; cause?: unknown; way?: WayOn } = {},
  ) {
    super(newFailure(unreachable ? 'unreachable' : 'error', message, way), { cause })
    this.unreachable = unreachable
  }
}

export interface WebRequest extends Omit<RequestInit, 'signal'> {
  timeoutMs?: number
  signal?: AbortSignal
  /** "Ollama": without it the host is named. */
  name?: string
}

export interface WebAnswer<T> {
  status: number
  statusText: string
  headers: Headers
  text: string
  /** Null when the text is something else. */
  json: T | null
}

/** Redirects are not followed: they could carry a login to another server. */
export async function exchange<T>(
  url: string,
  { name, timeoutMs = TIMEOUT_MS, signal, ...request }: WebRequest = {},
): Promise<WebAnswer<T>> {
  const who = name ?? new URL(url).host
  const end = within(timeoutMs, signal)
  try {
    const response = await fetch(url, { redirect: 'manual', ...request, signal: end })
    const { status, statusText, headers } = response
    const text = await textOf(response)
    if (text === null) throw new ServiceError(`${who} answered with far more than it was asked for.`)
    return { status, statusText, headers, text, json: (jsonIn(text) ?? null) as T | null }
  } catch (error) {
    if (signal?.aborted) throw new ServiceError('Canceled.')
    if (error instanceof ServiceError) throw error
    const reason = certificateProblem(error) ?? codeOf(error)
    const message = end.aborted
      ? `${who} didn’t answer within ${timeoutMs / 1000} s.`
      : `Couldn’t reach ${who}${reason ? ` (${reason})` : ''}.`
    throw new ServiceError(message, { unreachable: true, cause: error })
  }
}

const LONGEST_WORD = 200

/** Characters that aren't seen themselves, and turn around or break what stands beside them. */
const UNSEEN = /[\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu

/** What should be a word or a number, and is shown as it is; null for anything else. */
export function wordOf(value: unknown): string | null {
  if (typeof value === 'number') return String(value)
  return typeof value === 'string' ? shortened(value.replace(UNSEEN, ' ').trim(), LONGEST_WORD) || null : null
}

/** No service has that much to say, and an answer without end would fill the memory. */
const MOST = 32 * 1024 * 1024

/** Null when it goes on and on. */
export async function textOf({ body }: Pick<Response, 'body'>): Promise<string | null> {
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length
    if (size > MOST) return null
    text += decoder.decode(part, { stream: true })
  }
  return text + decoder.decode()
}

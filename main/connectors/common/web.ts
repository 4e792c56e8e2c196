// Requests to the services that users bring along. Whatever goes wrong on the way comes back as one error with a
// sentence, and says whether the service was reached at all.

import { jsonIn } from '../../../common/json'
import { certificateProblem, codeOf } from '../../../common/node/trust'
import { shortened } from '../../core/process'
import { Failed, newFailure, type WayOn } from '../../core/result'
import { within } from '../../core/time-limit'

const TIMEOUT_MS = 12_000

/** Something went wrong with a service. The message is a whole sentence for the user. */
export class ServiceError extends Failed {
  /** There was no answer at all. */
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
  /** What messages call the service, as "Ollama". Without it, they name the host. */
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

/** Makes a request, and reads the whole answer. Redirects are not followed: they could carry a login to another server. */
export async function exchange<T>(
  url: string,
  { name, timeoutMs = TIMEOUT_MS, signal, ...request }: WebRequest = {},
): Promise<WebAnswer<T>> {
  const serviceName = name ?? new URL(url).host
  const requestSignal = within(timeoutMs, signal)
  try {
    const response = await fetch(url, { redirect: 'manual', ...request, signal: requestSignal })
    const { status, statusText, headers } = response
    const text = await textOf(response)
    if (text === null) throw new ServiceError(`${serviceName} answered with far more than it was asked for.`)
    return { status, statusText, headers, text, json: (jsonIn(text) ?? null) as T | null }
  } catch (error) {
    if (signal?.aborted) throw new ServiceError('Canceled.')
    if (error instanceof ServiceError) throw error
    const code = certificateProblem(error) ?? codeOf(error)
    const reason = code ? ` (${code})` : ''
    const message = requestSignal.aborted
      ? `${serviceName} didn’t answer within ${timeoutMs / 1000} s.`
      : `Couldn’t reach ${serviceName}${reason}.`
    throw new ServiceError(message, { unreachable: true, cause: error })
  }
}

const LONGEST_WORD = 200

/** Characters that can't be seen, but turn around or break the text beside them. */
const UNSEEN = /[\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]+/gu

/** A name, a version or a number out of a service's answer, safe to be shown. Null: the value is something else. */
export function wordOf(value: unknown): string | null {
  if (typeof value === 'number') return String(value)
  return typeof value === 'string' ? shortened(value.replace(UNSEEN, ' ').trim(), LONGEST_WORD) || null : null
}

/** No service's answer is as long as that, and one without end would fill the memory. */
const MOST_BYTES = 32 * 1024 * 1024

/** The text of an answer. Null: it is too long. */
export async function textOf({ body }: Pick<Response, 'body'>): Promise<string | null> {
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length
    if (size > MOST_BYTES) return null
    text += decoder.decode(part, { stream: true })
  }
  return text + decoder.decode()
}

// One request to the accounts service or to the identity service, and how its answer is read.

import { objectIn } from '../../../common/json'
import { isObject } from '../../../common/texts'
import { within } from '../../core/time-limit'
import { AuthFailure, offline, RETRY_DEFAULT_MS } from './failure'

/** A service that takes longer than this counts as away. */
const LIMIT_MS = 30_000
const RETRY_MAX_MS = 15 * 60_000

export type Body = Record<string, unknown>

export interface Answer {
  status: number
  /** Whether the status is one of success. */
  ok: boolean
  headers: Headers
  json: Body
}

/** Fails with an `AuthFailure` when no answer comes. A refusal is an answer, too. */
export async function exchange(url: string, init: RequestInit = {}): Promise<Answer> {
  try {
    const response = await fetch(url, { ...init, signal: within(LIMIT_MS) })
    const { status, ok, headers } = response
    return { status, ok, headers, json: parseBody(await response.text()) }
  } catch (error) {
    throw offline(error)
  }
}

export const postJson = (url: string, body: Body): Promise<Answer> =>
  exchange(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  })

/** Empty when the text is no JSON object. */
export const parseBody = (text: string): Body => objectIn(text) ?? {}

export const recordOf = (value: unknown): Body => (isObject(value) ? (value as Body) : {})

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** The service's own code for a refusal, in capitals; empty when it gave none. */
export const errorCode = ({ code, error }: Body): string => textOf(code ?? recordOf(error).code).toUpperCase()

/**
 * Whether the answer is a web page. The service never answers with one, so it comes from something on the way, such as the
 * sign-in of a Wi-Fi.
 */
export const isPage = ({ headers }: Answer): boolean =>
  /^text\/html\b/i.test(headers.get('content-type') ?? '')

/** The answer, when the service itself gave it. Fails when the service can't answer right now: when it is down, or too busy. */
export function requireAnswer(answer: Answer): Answer {
  const { status, headers } = answer
  if (status === 429) {
    const message = 'Too many requests to the Plovin sign-in service.'
    throw new AuthFailure('rate_limited', message, retryAfter(headers))
  }
  // A page in place of an answer must not end a session, whatever its status says.
  if (status < 500 && !isPage(answer)) return answer
  const message = 'The Plovin sign-in service is unavailable right now.'
  throw new AuthFailure('auth_unavailable', message, retryAfter(headers))
}

/** How long an answer asks to wait, in ms and within reason. */
function retryAfter(headers: Headers): number {
  // A number of seconds, or a date.
  const retryHeader = headers.get('retry-after')?.trim() ?? ''
  const retryDelay = /^\d+$/.test(retryHeader)
    ? Number(retryHeader) * 1000
    : Date.parse(retryHeader) - Date.now()
  // A number of seconds, or a time in seconds since the epoch.
  const reset = Number(headers.get('ratelimit-reset') ?? headers.get('x-ratelimit-reset'))
  const resetDelay = reset > 1e9 ? reset * 1000 - Date.now() : reset * 1000
  const delays = [retryDelay, resetDelay]
  const delay = delays.find(ms => ms > 0) ?? RETRY_DEFAULT_MS
  return Math.min(Math.max(delay, 1000), RETRY_MAX_MS)
}

// Sends requests to the user's SonarQube. Only JSON and empty answers count: a proxy in front of it may answer with a page of its own.

import { exchange, type ScannerAccess } from '../../../../connectors'
import { statusMayPass } from '../../../../core/may-pass'
import { retry } from '../../../../core/retry'

const REQUEST_MS = 20_000
const TRIES = 3
const TRY_AGAIN_MS = 2500

export type Parameters = Record<string, string | null | undefined>

/** SonarQube has answered, and refused the request. */
export class SonarRequestError extends Error {
  readonly status: number

  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** Throws `SonarRequestError` when SonarQube refuses the request, and another error when there is no answer. */
export async function sonar<T extends object>(
  { url, token }: ScannerAccess,
  method: 'GET' | 'POST',
  path: string,
  parameters: Parameters,
  signal: AbortSignal,
): Promise<Partial<T>> {
  const entries = Object.entries(parameters).filter((entry): entry is [string, string] => Boolean(entry[1]))
  const encoded = new URLSearchParams(entries)
  const isPost = method === 'POST'
  const { status, json, text } = await exchange<T & { errors?: { msg: string }[] }>(
    isPost ? url + path : `${url}${path}?${encoded}`,
    {
      method,
      signal,
      timeoutMs: REQUEST_MS,
      headers: { accept: 'application/json', authorization: `Bearer ${token}` },
      ...(isPost && { body: encoded }),
    },
  )
  if (status >= 200 && status < 300 && (json || !text.trim())) return json ?? {}
  const message = json?.errors?.map(({ msg }) => msg).join(' ')
  throw new SonarRequestError(message || `HTTP ${status}`, status)
}

/** Whether asking again can help. */
export const mayPass = (error: unknown): boolean =>
  !(error instanceof SonarRequestError) || statusMayPass(error.status)

/** Asks again after a passing error: otherwise one bad moment of the network would cost the whole scan. */
export const withRetries = <T>(signal: AbortSignal, ask: () => Promise<T>): Promise<T> =>
  retry(ask, {
    signal,
    afterError: (error, attempt) => (attempt < TRIES && mayPass(error) ? TRY_AGAIN_MS : null),
  })

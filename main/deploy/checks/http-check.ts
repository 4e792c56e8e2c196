// Whether an address answers as it should, to somebody who has never been there.

import * as http from 'node:http'
import * as https from 'node:https'
import { publicLookup } from '../dns/lookup'

export interface HttpCheckResult {
  url: string
  /** Null without a final answer. */
  status: number | null
  /** After the redirects. */
  finalUrl: string
  ms: number
  /** One line; null when all is well. */
  error: string | null
  /** Asking again later may help. */
  transient: boolean
}

const TIMEOUT_MS = 15_000
const MAX_REDIRECTS = 5
/** What a proxy answers as long as it doesn't reach the application. */
const NOT_YET = [502, 503, 504]

export async function httpCheck(url: string, signal: AbortSignal): Promise<HttpCheckResult> {
  const started = performance.now()
  let finalUrl = url
  const result = (status: number | null, error: string | null, transient = false): HttpCheckResult => ({
    ...{ url, status, finalUrl, error, transient },
    ms: Math.round(performance.now() - started),
  })
  try {
    for (let redirects = 0; ; redirects++) {
      const { status, location } = await once(finalUrl, signal)
      if (status >= 200 && status < 300) return result(status, null)
      if (status < 300 || status >= 400 || location === null)
        return result(status, `answered ${status}`, NOT_YET.includes(status))
      if (redirects === MAX_REDIRECTS) return result(null, 'too many redirects')
      finalUrl = new URL(location, finalUrl).href
    }
  } catch (error) {
    return result(null, reasonOf(error as NodeJS.ErrnoException, finalUrl), !signal.aborted)
  }
}

/** "GET https://shop.example.com/ → 200 in 12 ms". The address is the one that people know. */
export function checkLine(url: string, { status, error, ms }: HttpCheckResult): string {
  const reason = status !== null && error ? ` (${error})` : ''
  return `GET ${url} → ${status ?? error}${reason} in ${ms} ms`
}

/** One request. The page itself may never end, so nobody waits for more than its status. */
export function once(url: string, signal: AbortSignal): Promise<{ status: number; location: string | null }> {
  return new Promise((resolve, reject) => {
    const { get } = url.startsWith('https:') ? https : http
    const headers = { 'user-agent': 'Plovin-Arbenza smoke test', accept: 'text/html,*/*' }
    const request = get(url, { headers, signal, lookup: publicLookup, agent: false })
    const limit = setTimeout(() => {
      const error = new Error(`no answer in ${TIMEOUT_MS / 1000} s`)
      request.destroy(Object.assign(error, { code: 'ETIMEDOUT' }))
    }, TIMEOUT_MS)
    request.on('close', () => clearTimeout(limit))
    request.on('error', reject)
    request.on('response', ({ statusCode = 0, headers: { location = null } }) => {
      resolve({ status: statusCode, location })
      request.destroy()
    })
  })
}

function reasonOf({ code = '', message }: NodeJS.ErrnoException, url: string): string {
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') return `${new URL(url).hostname} doesn’t resolve`
  if (/CERT|SSL|TLS|self.signed|altname/i.test(`${code} ${message}`)) return `TLS: ${message || code}`
  return `${code} ${message || 'request failed'}`.trim()
}

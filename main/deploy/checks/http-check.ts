// Whether an address answers as it should, to somebody who has never been there.

import * as http from 'node:http'
import * as https from 'node:https'
import type { LookupFunction } from 'node:net'
import { publicLookup } from '../dns/lookup'
import type { StepContext } from '../steps/records'

export interface HttpCheckResult {
  url: string
  /** The status of the last answer; null when there was none, or too many redirects. */
  status: number | null
  /** The address of the last answer, after all redirects. */
  finalUrl: string
  ms: number
  /** One line; null when all is well. */
  error: string | null
  /**
   * Why there is no answer, as far as that is known: the name leads nowhere, its certificate isn't good, or a page leads to
   * itself.
   */
  trouble?: 'name' | 'certificate' | 'circle'
  /** Asking again later may help. */
  transient: boolean
  /** The headers of the last answer. */
  headers: http.IncomingHttpHeaders
}

const TIMEOUT_MS = 15_000
const MAX_REDIRECTS = 5
/** The statuses that a proxy answers with as long as it doesn't reach the application. */
const NOT_YET = [502, 503, 504]
/** Vercel redirects whoever may not see a deployment to such an address. */
const LOGIN = /^https:\/\/vercel\.com\/(?:sso-api|login)\b/

export interface Asking {
  /** They are sent to the address's own server alone, also after redirects. */
  headers?: Record<string, string>
  /** How the name is looked up. Null or undefined: as anybody does it. */
  lookup?: LookupFunction | null
}

export async function httpCheck(
  url: string,
  signal: AbortSignal,
  { headers = {}, lookup }: Asking = {},
): Promise<HttpCheckResult> {
  const started = performance.now()
  let finalUrl = url
  let lastHeaders: http.IncomingHttpHeaders = {}
  const result = (status: number | null, error: string | null, transient = false): HttpCheckResult => ({
    url,
    status,
    finalUrl,
    error,
    transient,
    headers: lastHeaders,
    ms: Math.round(performance.now() - started),
  })

  try {
    for (let redirects = 0; ; redirects++) {
      const isOwn = new URL(finalUrl).origin === new URL(url).origin
      const answer = await once(finalUrl, signal, { headers: isOwn ? headers : {}, lookup })
      const { statusCode: status = 0 } = answer
      lastHeaders = answer.headers
      const { location = null } = lastHeaders
      if (status >= 200 && status < 300) return result(status, null)
      if (status < 300 || status >= 400 || location === null) {
        return result(status, `answered ${status}`, NOT_YET.includes(status))
      }

      const next = new URL(location, finalUrl).href
      if (redirects === MAX_REDIRECTS) {
        // A redirect to the same page that sets a cookie lets its visitor in the next time.
        const isCircle = next === finalUrl && !lastHeaders['set-cookie']
        return { ...result(null, 'too many redirects'), ...(isCircle && { trouble: 'circle' }) }
      }
      finalUrl = next
      if (LOGIN.test(finalUrl)) return result(401, 'Vercel asks for a login')
    }
  } catch (error) {
    const { trouble, reason } = reasonOf(error as NodeJS.ErrnoException, finalUrl)
    return { ...result(null, reason, !signal.aborted), ...(trouble && { trouble }) }
  }
}

/**
 * Whether the address sends visitors in a circle since Cloudflare reaches the server over HTTP: that redirects to HTTPS,
 * Cloudflare hands the redirect on, and the visitor's next request comes over HTTP again. The zone's settings, which would tell,
 * can't always be read.
 */
export const isCloudflareCircle = ({ trouble, headers }: HttpCheckResult): boolean =>
  trouble === 'circle' && headers['cf-ray'] !== undefined

/** Adds a line to the log: "GET https://shop.example.com/ → 200 in 12 ms" */
export function logCheck(
  add: StepContext['add'],
  { url, finalUrl, status, error, ms }: HttpCheckResult,
): void {
  const reason = status !== null && error ? ` (${error})` : ''
  add(`GET ${url} → ${status ?? error}${reason} in ${ms} ms`, error ? 'error' : 'ok')
  const { host } = new URL(finalUrl)
  if (!error && host !== new URL(url).host) add(`It was ${host} that answered: ${url} leads there.`)
}

/** Makes one request. The page itself may never end, so nobody waits for more than its headers. */
function once(url: string, signal: AbortSignal, { headers, lookup }: Asking): Promise<http.IncomingMessage> {
  return new Promise((resolve, reject) => {
    const { get } = url.startsWith('https:') ? https : http
    const defaults = { 'user-agent': 'Plovin-Arbenza smoke test', accept: 'text/html,*/*' }
    const request = get(url, {
      headers: { ...defaults, ...headers },
      signal,
      agent: false,
      lookup: lookup ?? publicLookup,
    })
    const timer = setTimeout(() => {
      const error = new Error(`no answer in ${TIMEOUT_MS / 1000} s`)
      request.destroy(Object.assign(error, { code: 'ETIMEDOUT' }))
    }, TIMEOUT_MS)
    request.on('close', () => clearTimeout(timer))
    request.on('error', reject)
    request.on('response', answer => {
      resolve(answer)
      request.destroy()
    })
  })
}

/** Matches Node.js's errors about certificates, which have no code in common. */
const ABOUT_CERTIFICATES = /CERT|SSL|TLS|self.signed|altname/i

function reasonOf(
  { code = '', message }: NodeJS.ErrnoException,
  url: string,
): { reason: string; trouble?: HttpCheckResult['trouble'] } {
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') {
    return { trouble: 'name', reason: `${new URL(url).hostname} doesn’t resolve` }
  }
  if (ABOUT_CERTIFICATES.test(`${code} ${message}`)) {
    return { trouble: 'certificate', reason: `TLS: ${message || code}` }
  }
  return { reason: `${code} ${message || 'request failed'}`.trim() }
}

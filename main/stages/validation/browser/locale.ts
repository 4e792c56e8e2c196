// Which language the validated product is asked for: its plan names one, or its own pages do.

import * as http from 'node:http'
import * as https from 'node:https'
import { within } from '../../../core/time-limit'

const TAG = /^[a-z]{2,3}(?:-[a-z0-9]{2,8}){0,3}$/i

/** A language tag ("pt-BR"), or null for anything else. */
export function localeOf(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.trim() : ''
  return TAG.test(tag) ? tag : null
}

/** The language that a whole page names. */
export const htmlLang = (html: string): string | null =>
  localeOf(/<html\b[^>]*?\slang\s*=\s*["']?([a-z\d-]+)/i.exec(html)?.[1])

const MOST_REQUESTS = 4
const TIMEOUT_MS = 10_000
const LONGEST_BODY = 512 * 1024

/** The language that a product serves to a browser that asks for none. */
export async function appLocale(address: string, signal: AbortSignal): Promise<string | null> {
  try {
    const inTime = within(TIMEOUT_MS, signal)
    let url = new URL(address)
    for (let request = 0; request < MOST_REQUESTS; request++) {
      const { location, body } = await get(url, inTime)
      if (location === null) return htmlLang(body)
      url = new URL(location, url)
    }
  } catch {
    // The locale will be this machine's.
  }
  return null
}

interface Answer {
  /** Where the answer sends the browser. */
  location: string | null
  body: string
}

/** Fails for any address that isn't one of the web. */
function get(url: URL, signal: AbortSignal): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const headers = { 'user-agent': 'Mozilla/5.0 (Plovin Arbenza)', accept: 'text/html' }
    const client = url.protocol === 'https:' ? https : http
    const request = client.get(url, { headers, signal }, answer => {
      const { statusCode = 0, headers } = answer
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        request.destroy()
        return resolve({ location: headers.location, body: '' })
      }
      const parts: Buffer[] = []
      let size = 0
      const end = () => resolve({ location: null, body: Buffer.concat(parts).toString() })
      answer.on('data', (part: Buffer) => {
        parts.push(part)
        size += part.length
        // Some pages go on for as long as somebody looks at them.
        if (size < LONGEST_BODY && !htmlLang(Buffer.concat(parts).toString())) return
        end()
        request.destroy()
      })
      answer.on('end', end)
      answer.on('error', reject)
    })
    request.on('error', reject)
  })
}

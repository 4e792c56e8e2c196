// Finds the language in which the product answers when a browser asks for none.

import * as http from 'node:http'
import * as https from 'node:https'
import { within } from '../../../core/time-limit'

const TAG = /^[a-z]{2,3}(?:-[a-z0-9]{2,8}){0,3}$/i

/** A language tag ("pt-BR"), or null for anything else. */
export function localeOf(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.trim() : ''
  return TAG.test(tag) ? tag : null
}

/** The language that a page names in its <html> tag. */
export const htmlLang = (html: string): string | null =>
  localeOf(/<html\b[^>]*?\slang\s*=\s*["']?([a-z\d-]+)/i.exec(html)?.[1])

const MOST_REQUESTS = 4
const TIMEOUT_MS = 10_000
const LONGEST_BODY = 512 * 1024

/** The language of the page at the address, after redirects. Null: it names none, or can't be read. */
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
    // Then the browser keeps the language of this computer.
  }
  return null
}

interface Answer {
  /** Where the answer redirects to. Null: it is the page itself. */
  location: string | null
  body: string
}

/** Reads a page up to the point at which its language is known. */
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

      const bodyParts: Buffer[] = []
      let size = 0
      const end = () => resolve({ location: null, body: Buffer.concat(bodyParts).toString() })
      answer.on('data', (part: Buffer) => {
        bodyParts.push(part)
        size += part.length
        // Some pages never end, so reading stops as soon as the language is known, or after LONGEST_BODY.
        if (size < LONGEST_BODY && !htmlLang(Buffer.concat(bodyParts).toString())) return
        end()
        request.destroy()
      })
      answer.on('end', end)
      answer.on('error', reject)
    })
    request.on('error', reject)
  })
}

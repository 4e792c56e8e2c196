// The renderer's built files as the window gets them, and what its pages may do.

import { readFile, realpath } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import { ORIGIN } from '../browser/origin'
import type { Answer } from '../browser/page'
import type { WindowOptions } from '../types'

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.wav': 'audio/wav',
}

/** Without `allow-popups` the browser refuses every new window that a page asks for. */
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals'

/**
 * What a page may load. The address of a request could tell others what an agent has read, so nothing is fetched from
 * outside but the fonts that users pick.
 */
const POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline' https://fonts.googleapis.com",
  "font-src 'self' data: https://fonts.gstatic.com",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "connect-src 'self' data: blob:",
  "worker-src 'self' blob:",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  SANDBOX,
].join('; ')

const emptyAnswer = (status: number): Answer => ({ status, headers: {}, body: new Uint8Array() })

/** The file at this path of the page's origin, from the folder and never from outside it. */
export async function serveFile(folder: string, path: string): Promise<Answer> {
  try {
    const root = await realpath(folder)
    const file = await realpath(join(root, decodeURIComponent(path)))
    if (!file.startsWith(root + sep)) return emptyAnswer(404)
    const type = CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
    return {
      status: 200,
      headers: {
        'content-type': type,
        'x-content-type-options': 'nosniff',
        'content-security-policy': POLICY,
      },
      body: await readFile(file),
    }
  } catch {
    // The browser asks for an icon on its own account and would complain of its absence.
    return emptyAnswer(path === '/favicon.ico' ? 204 : 404)
  }
}

/** The screens' own page, when it is asked for at this address. Null: the address is another one. */
export function ownDocument(
  url: string,
  { files, devServer }: Pick<WindowOptions, 'files' | 'devServer'>,
): Promise<Answer> | null {
  if (devServer && url.startsWith(devServer)) return developmentPage(url)
  if (url.split(/[?#]/)[0] === `${ORIGIN}/index.html`) return serveFile(files, 'index.html')
  return null
}

/** The development server's page, with as much of the policy as its way of working allows. */
async function developmentPage(url: string): Promise<Answer> {
  try {
    const response = await fetch(url, { headers: { accept: 'text/html' } })
    const type = response.headers.get('content-type') ?? 'text/html'
    return {
      status: response.status,
      headers: { 'content-type': type, 'content-security-policy': SANDBOX },
      body: new Uint8Array(await response.arrayBuffer()),
    }
  } catch {
    // Then the browser asks the development server itself, meets the same failure, and shows it.
    return 'let go'
  }
}

// Decides whether a request may use the MCP server. It has to come from a program on this computer that knows the token. Web pages
// are refused, unless this computer serves them itself.

import { createHash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { isLoopback } from '../../core/config'

export const MCP_PATH = '/mcp'

export interface Refusal {
  status: number
  error: string
  message: string
  headers?: Record<string, string>
}

const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '::1', '[::1]'])

/** Refuses requests that come from elsewhere. Null when the request comes from this computer. */
export function refuseStranger({ headersDistinct }: IncomingMessage, port: number): Refusal | null {
  const forbidden = (message: string) => ({ status: 403, error: 'forbidden', message })
  if (!isOwnHost(headersDistinct.host?.[0] ?? '', port)) {
    return forbidden('This MCP server only answers on 127.0.0.1.')
  }
  const origin = headersDistinct.origin?.[0]?.trim()
  if (origin !== undefined && !isLoopback(origin)) return forbidden('Browser origins are not allowed.')
  return null
}

/** Whether the "Host" header names this computer. A page elsewhere whose name leads here would send its own name. */
function isOwnHost(header: string, port: number): boolean {
  const host = header.trim().toLowerCase()
  const end = host.startsWith('[') ? host.indexOf(']') + 1 : host.lastIndexOf(':')
  const name = end > 0 ? host.slice(0, end) : host
  return LOOPBACK_HOSTS.has(name) && ['', `:${port}`].includes(host.slice(name.length))
}

export function refuseWrongPath({ url = '' }: IncomingMessage): Refusal | null {
  const base = 'http://127.0.0.1'
  if (URL.canParse(url, base) && new URL(url, base).pathname === MCP_PATH) return null
  return { status: 404, error: 'not_found', message: `MCP lives at ${MCP_PATH}.` }
}

export function refuseWrongToken({ headers }: IncomingMessage, token: string): Refusal | null {
  const [, presented] = /^bearer\s+(\S+)$/i.exec(headers.authorization?.trim() ?? '') ?? []
  if (presented && timingSafeEqual(digest(presented), digest(token))) return null
  return {
    status: 401,
    error: 'unauthorized',
    message: 'A valid bearer token is required.',
    headers: { 'www-authenticate': 'Bearer' },
  }
}

const digest = (text: string) => createHash('sha256').update(text).digest()

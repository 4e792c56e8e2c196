// The addresses of servers that people run themselves: what may be typed, and what is kept.

import { isIP } from 'node:net'
import { ServiceError } from './web'

interface AddressWords {
  /** "Enter the address of your Nginx Proxy Manager." */
  missing: string
  /** "enter them below" */
  login: string
  /** Why plain http won't do beyond the user's own network; null: it does. */
  plain: string | null
}

/** On this computer, or in a network of the user's own. "10.example.com" is none of them. */
export function isLocalHost(host: string): boolean {
  const name = host.replace(/^\[|\]$/g, '').toLowerCase()
  if (isIP(name) === 4) return /^(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./.test(name)
  return ['::1', 'localhost', 'host.docker.internal'].includes(name) || /\.(?:local|localhost)$/.test(name)
}

const OWN_HOST = /^(https?:\/\/)(?:localhost|127\.0\.0\.1|\[::1\])(?=[:/]|$)/i

/** This machine's own addresses lead a container only to itself. */
export const urlForContainer = (url: string): string =>
  url.replace(OWN_HOST, '$1host.docker.internal').replace(/\/$/, '')

/** Options of `docker run`: only Docker Desktop knows that name by itself. */
export const hostForContainer = (url: string): string[] =>
  OWN_HOST.test(url) ? ['--add-host=host.docker.internal:host-gateway'] : []

/** Scheme, host and path, without an end slash. Throws a sentence. */
export function serverAddress(typed: unknown, { missing, login, plain }: AddressWords): string {
  const text = String(typed ?? '').trim()
  if (!text) throw new ServiceError(missing)
  const full = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`
  const url = URL.canParse(full) ? new URL(full) : null
  if (!url) throw new ServiceError('That isn’t a valid URL.')
  if (!/^https?:$/.test(url.protocol)) throw new ServiceError('Use an http(s) URL.')
  if (url.username || url.password) throw new ServiceError(`Leave credentials out of the URL; ${login}.`)
  if (plain && url.protocol === 'http:' && !isLocalHost(url.hostname)) throw new ServiceError(plain)
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '')
}

// The addresses of servers that people run themselves: checks what was typed, and brings it into one form.

import { isIP } from 'node:net'
import { ServiceError } from './web'

/** What the user is told when an address won't do. */
interface AddressWords {
  /** The field is blank: "Enter the address of your Nginx Proxy Manager." */
  missing: string
  /** What to do with credentials that were typed into the address: "enter them below" */
  login: string
  /** Why the address must be https outside of the user's own network. Null: http will do everywhere. */
  plain: string | null
}

/**
 * Whether the host is this computer, or in a network of the user's own. "10.example.com" is neither, though it begins like one.
 */
export function isLocalHost(host: string): boolean {
  const name = host.replace(/^\[|\]$/g, '').toLowerCase()
  if (isIP(name) === 4) return /^(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./.test(name)
  return ['::1', 'localhost', 'host.docker.internal'].includes(name) || /\.(?:local|localhost)$/.test(name)
}

const OWN_HOST = /^(https?:\/\/)(?:localhost|127\.0\.0\.1|\[::1\])(?=[:/]|$)/i

/** The address as a container reaches it: "localhost" would lead a container only to itself. */
export const urlForContainer = (url: string): string =>
  url.replace(OWN_HOST, '$1host.docker.internal').replace(/\/$/, '')

/** Options of `docker run` for a container that uses `urlForContainer`: only Docker Desktop knows that name by itself. */
export const hostForContainer = (url: string): string[] =>
  OWN_HOST.test(url) ? ['--add-host=host.docker.internal:host-gateway'] : []

/** Answers scheme, host and path, without a slash at the end. Throws a `ServiceError` for whatever won't do. */
export function serverAddress(typed: unknown, { missing, login, plain }: AddressWords): string {
  const text = String(typed ?? '').trim()
  if (!text) throw new ServiceError(missing)

  const withScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`
  const url = URL.canParse(withScheme) ? new URL(withScheme) : null
  if (!url) throw new ServiceError('That isn’t a valid URL.')
  if (!/^https?:$/.test(url.protocol)) throw new ServiceError('Use an http(s) URL.')
  if (url.username || url.password) throw new ServiceError(`Leave credentials out of the URL; ${login}.`)
  if (plain && url.protocol === 'http:' && !isLocalHost(url.hostname)) throw new ServiceError(plain)
  return `${url.origin}${url.pathname}`.replace(/\/+$/, '')
}

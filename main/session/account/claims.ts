// What an ID token says about itself. Its signature is the services' business: nothing here decides on rights.

import { recordOf } from './exchange'

const HOUR_MS = 60 * 60_000

/** Empty when the token is none. */
export function decodeJwt(token: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8')))
  } catch {
    return {}
  }
}

export function jwtExpiryMs(token: string): number {
  const { exp } = decodeJwt(token)
  return typeof exp === 'number' ? exp * 1000 : Date.now() + HOUR_MS
}

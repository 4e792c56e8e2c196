// What an ID token says about itself. Its signature is the services' business: nothing here decides on rights.

import { type Fields, objectIn } from '../../../common/json'

const HOUR_MS = 60 * 60_000

/** What the token says; empty when it is no token. */
export const decodeJwt = (token: string): Fields =>
  objectIn(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8')) ?? {}

/** When the token ends, in ms since the epoch. A token that doesn't say it counts for an hour. */
export function jwtExpiryMs(token: string): number {
  const { exp } = decodeJwt(token)
  return typeof exp === 'number' ? exp * 1000 : Date.now() + HOUR_MS
}

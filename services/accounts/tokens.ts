// The short-lived token that goes with every request: a JWT that only this installation can sign.

import { createHmac, timingSafeEqual } from 'node:crypto'
import { z } from 'zod'
import type { House } from '../house'

export const TOKEN_SECONDS = 3600

const HEADER = Buffer.from(JSON.stringify({ alg: 'HS256', typ: 'JWT' })).toString('base64url')

const Payload = z.object({ user_id: z.string(), session_id: z.string(), exp: z.number() })

const signatureOf = (house: Pick<House, 'keys'>, text: string) =>
  createHmac('sha256', house.keys.signing).update(text).digest()

export function signToken(
  house: Pick<House, 'keys' | 'now'>,
  person: { id: string; email: string; displayName: string },
  sessionId: string,
): string {
  const now = Math.floor(house.now().getTime() / 1000)
  const payload = {
    sub: person.id,
    user_id: person.id,
    session_id: sessionId,
    email: person.email,
    name: person.displayName,
    iat: now,
    exp: now + TOKEN_SECONDS,
  }
  const text = `${HEADER}.${Buffer.from(JSON.stringify(payload)).toString('base64url')}`
  return `${text}.${signatureOf(house, text).toString('base64url')}`
}

/** Who the token speaks for, or null when it is forged, damaged or expired. The header's own words count for nothing. */
export function readToken(house: House, token: string): { userId: string; sessionId: string } | null {
  const [header, payload, signature, more] = token.split('.')
  if (header !== HEADER || !payload || !signature || more !== undefined) return null
  const given = Buffer.from(signature, 'base64url')
  const expected = signatureOf(house, `${header}.${payload}`)
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
  const read = Payload.safeParse(JSON.parse(Buffer.from(payload, 'base64url').toString('utf8')))
  if (!read.success || read.data.exp * 1000 <= house.now().getTime()) return null
  return { userId: read.data.user_id, sessionId: read.data.session_id }
}

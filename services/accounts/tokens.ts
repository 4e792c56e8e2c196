// The short-lived token that goes with every request: a JWT that only this installation can sign.

import { jwtVerify, SignJWT } from 'jose'
import { z } from 'zod'
import type { House } from '../house'
import type { TokenClaim } from '../http/caller'

/** How long a token is valid. */
export const TOKEN_SECONDS = 3600

const ALGORITHM = 'HS256'

const Payload = z.object({ user_id: z.string(), session_id: z.string(), exp: z.number() })

const signingKey = ({ keys }: Pick<House, 'keys'>) => Buffer.from(keys.signing)

export function signToken(
  house: Pick<House, 'keys' | 'now'>,
  person: { id: string; email: string; displayName: string },
  sessionId: string,
): Promise<string> {
  const issuedAt = Math.floor(house.now().getTime() / 1000)
  return new SignJWT({
    sub: person.id,
    user_id: person.id,
    session_id: sessionId,
    email: person.email,
    name: person.displayName,
    iat: issuedAt,
    exp: issuedAt + TOKEN_SECONDS,
  })
    .setProtectedHeader({ alg: ALGORITHM, typ: 'JWT' })
    .sign(signingKey(house))
}

/** Who the token speaks for, or null when it is forged, damaged or expired. */
export async function readToken(
  house: Pick<House, 'keys' | 'now'>,
  token: string,
): Promise<TokenClaim | null> {
  const options = { algorithms: [ALGORITHM], currentDate: house.now() }
  const verified = await jwtVerify(token, signingKey(house), options).catch(() => null)
  const payload = Payload.safeParse(verified?.payload)
  return payload.success ? { userId: payload.data.user_id, sessionId: payload.data.session_id } : null
}

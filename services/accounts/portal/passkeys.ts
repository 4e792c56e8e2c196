// What makes a passkey's answer good: it was made for this server, for the question that was asked, by somebody who
// proved themselves to their device, and with the key that was stored for it.

import { createPublicKey } from 'node:crypto'
import {
  type AuthenticationResponseJSON,
  type RegistrationResponseJSON,
  verifyAuthenticationResponse,
  verifyRegistrationResponse,
} from '@simplewebauthn/server'
import { decodeClientDataJSON, isoCBOR } from '@simplewebauthn/server/helpers'
import { z } from 'zod'

/** In base64url, as all bytes travel here. */
const Bytes = z.string().max(20_000)
const Id = Bytes.min(1).max(1400)
const common = { id: Id, rawId: Id, type: z.literal('public-key'), clientExtensionResults: z.object({}) }

export const NewPasskey = z.object({
  ...common,
  response: z.object({ clientDataJSON: Bytes, attestationObject: Bytes }),
}) satisfies z.ZodType<RegistrationResponseJSON>
export const PasskeyAnswer = z.object({
  ...common,
  response: z.object({ clientDataJSON: Bytes, authenticatorData: Bytes, signature: Bytes }),
}) satisfies z.ZodType<AuthenticationResponseJSON>

interface Question {
  /** Where the browser must have been. */
  origin: string
  /** Whether this challenge was asked, and not answered before. */
  asked(challenge: string): Promise<boolean>
}

interface StoredPasskey {
  /** In base64, as the device gave it; those of earlier versions as SubjectPublicKeyInfo. */
  publicKey: string
  uses: number
}

/** EdDSA, ECDSA and RSA, as the account pages ask for. */
const ALGORITHMS = [-8, -7, -257]

/** The passkey to store, or null when anything about it isn't as it must be. */
export async function acceptPasskey(
  response: z.infer<typeof NewPasskey>,
  question: Question,
): Promise<(StoredPasskey & { id: string }) | null> {
  const verified = await good(response, () =>
    verifyRegistrationResponse({ response, ...expected(question), supportedAlgorithmIDs: ALGORITHMS }),
  )
  const made = verified?.registrationInfo?.credential
  if (made?.id !== response.id) return null
  return { id: made.id, publicKey: Buffer.from(made.publicKey).toString('base64'), uses: made.counter }
}

/** How often the passkey has been used now, or null when its answer isn't good. */
export async function passkeyUses(
  response: z.infer<typeof PasskeyAnswer>,
  stored: StoredPasskey,
  question: Question,
): Promise<number | null> {
  const credential = { id: response.id, publicKey: readKey(stored.publicKey), counter: stored.uses }
  const verified = await good(response, () =>
    verifyAuthenticationResponse({ response, ...expected(question), credential }),
  )
  return verified?.authenticationInfo.newCounter ?? null
}

const expected = ({ origin, asked }: Question) => ({
  expectedOrigin: origin,
  expectedRPID: new URL(origin).hostname,
  expectedChallenge: asked,
  requireUserVerification: true,
})

/** The library says by an error what isn't as it must be. */
async function good<T extends { verified: boolean }>(
  { response }: { response: { clientDataJSON: string } },
  verify: () => Promise<T>,
): Promise<T | null> {
  try {
    // Inside a page of somebody else, people don't see whom they answer.
    if (decodeClientDataJSON(response.clientDataJSON).crossOrigin) return null
    const verified = await verify()
    return verified.verified ? verified : null
  } catch {
    return null
  }
}

const KEY_INFO = 0x30

export function readKey(stored: string): Uint8Array<ArrayBuffer> {
  const bytes = Buffer.from(stored, 'base64')
  if (bytes[0] !== KEY_INFO) return new Uint8Array(bytes)
  const key = createPublicKey({ key: bytes, format: 'der', type: 'spki' }).export({ format: 'jwk' })
  const part = (name: 'x' | 'y' | 'n' | 'e') => new Uint8Array(Buffer.from(key[name] ?? '', 'base64url'))
  // By the numbers that devices have for kinds of keys, for their algorithms, and for their parts (RFC 9053).
  const kinds: Record<string, (number | Uint8Array)[]> = {
    EC: [2, -7, 1, part('x'), part('y')],
    OKP: [1, -8, 6, part('x')],
    RSA: [3, -257, part('n'), part('e')],
  }
  const [kind = 0, algorithm = 0, ...parts] = kinds[key.kty ?? ''] ?? []
  const named = new Map<number, number | Uint8Array>().set(1, kind).set(3, algorithm)
  for (const [at, value] of parts.entries()) named.set(-1 - at, value)
  return isoCBOR.encode(named)
}

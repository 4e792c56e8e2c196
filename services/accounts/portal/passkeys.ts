// Checks what a browser sends for a passkey. It must have been made for this server,
// for a challenge that was just given out, and by somebody who proved themselves to
// their device; when signing in, also with the key that was stored for the passkey.

import {
  type AuthenticationResponseJSON,
  type RegistrationResponseJSON,
  verifyAuthenticationResponse,
  verifyRegistrationResponse,
} from '@simplewebauthn/server'
import { decodeClientDataJSON } from '@simplewebauthn/server/helpers'
import { z } from 'zod'

/** Browsers send all bytes in base64url. */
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
export type PasskeyAnswer = z.infer<typeof PasskeyAnswer>

/** What the server has asked the browser. */
interface Question {
  /** The address of the account pages, where the browser must have been. */
  origin: string
  /** Whether this challenge was given out here. It counts once: the same one isn't taken again. */
  takeChallenge(challenge: string): Promise<boolean>
}

interface StoredPasskey {
  /** In base64, as the device gave it. */
  publicKey: string
  /** How often it has signed, as it says itself. */
  uses: number
}

export interface NewStoredPasskey extends StoredPasskey {
  id: string
}

/** The numbers of EdDSA, ECDSA and RSA. The account pages ask browsers for these. */
const ALGORITHMS = [-8, -7, -257]

/** The passkey to store, or null when anything about it isn't as it must be. */
export async function acceptPasskey(
  response: z.infer<typeof NewPasskey>,
  question: Question,
): Promise<NewStoredPasskey | null> {
  const verified = await verifiedOrNull(response, () =>
    verifyRegistrationResponse({ response, ...expectations(question), supportedAlgorithmIDs: ALGORITHMS }),
  )
  const credential = verified?.registrationInfo?.credential
  if (credential?.id !== response.id) return null
  return {
    id: credential.id,
    publicKey: Buffer.from(credential.publicKey).toString('base64'),
    uses: credential.counter,
  }
}

/**
 * Checks a sign-in with a passkey. Answers how often it has signed by now, or null when anything isn't as it must be.
 */
export async function passkeyUses(
  response: PasskeyAnswer,
  stored: StoredPasskey,
  question: Question,
): Promise<number | null> {
  const credential = {
    id: response.id,
    publicKey: new Uint8Array(Buffer.from(stored.publicKey, 'base64')),
    counter: stored.uses,
  }
  const verified = await verifiedOrNull(response, () =>
    verifyAuthenticationResponse({ response, ...expectations(question), credential }),
  )
  return verified?.authenticationInfo.newCounter ?? null
}

const expectations = ({ origin, takeChallenge }: Question) => ({
  expectedOrigin: origin,
  expectedRPID: new URL(origin).hostname,
  expectedChallenge: takeChallenge,
  requireUserVerification: true,
})

/** What the library has verified. Null when it refuses, or throws, as it does for most that isn't as it must be. */
async function verifiedOrNull<T extends { verified: boolean }>(
  { response }: { response: { clientDataJSON: string } },
  verify: () => Promise<T>,
): Promise<T | null> {
  try {
    // The account pages were shown inside somebody else's page, where people don't see whom they answer.
    if (decodeClientDataJSON(response.clientDataJSON).crossOrigin) return null
    const verified = await verify()
    return verified.verified ? verified : null
  } catch {
    return null
  }
}

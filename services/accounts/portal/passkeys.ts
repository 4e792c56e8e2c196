// What makes a passkey's answer good: it was made for this server, for the question that was asked, by somebody who
// proved themselves to their device, and with the key that was stored for it.

import { createHash, createPublicKey, verify } from 'node:crypto'
import { z } from 'zod'

/** What browsers and devices sign over; bytes travel as base64url. */
const Bytes = z
  .string()
  .max(20_000)
  .regex(/^[\w-]*$/)
  .transform(text => Buffer.from(text, 'base64url'))

export const NewPasskey = z.object({
  id: z.string().min(1).max(1400),
  clientData: Bytes,
  authenticatorData: Bytes,
  publicKey: Bytes,
})
export const PasskeyAnswer = z.object({
  id: z.string().min(1).max(1400),
  clientData: Bytes,
  authenticatorData: Bytes,
  signature: Bytes,
})

export interface Question {
  /** Where the browser must have been. */
  origin: string
  /** Whether this challenge was asked, and not answered before. */
  asked(challenge: string): Promise<boolean>
}

export interface StoredPasskey {
  publicKey: string
  uses: number
}

/** The passkey to store, or null when anything about it isn't as it must be. */
export async function acceptPasskey(
  given: z.infer<typeof NewPasskey>,
  question: Question,
): Promise<(StoredPasskey & { id: string }) | null> {
  const device = await checked(given, 'webauthn.create', question)
  if (!device?.credentialId || device.credentialId !== given.id) return null
  const key = readKey(given.publicKey)
  return key && { id: given.id, publicKey: given.publicKey.toString('base64'), uses: device.uses }
}

/** How often the passkey has been used now, or null when its answer isn't good. */
export async function passkeyUses(
  given: z.infer<typeof PasskeyAnswer>,
  stored: StoredPasskey,
  question: Question,
): Promise<number | null> {
  const device = await checked(given, 'webauthn.get', question)
  const key = readKey(Buffer.from(stored.publicKey, 'base64'))
  if (!device || !key) return null
  const signed = Buffer.concat([given.authenticatorData, sha256(given.clientData)])
  // Ed25519 brings its own hash.
  const hash = key.asymmetricKeyType === 'ed25519' ? null : 'sha256'
  if (!verify(hash, signed, key, given.signature)) return null
  // Devices that count must count on: a copy of one falls behind. Many always say 0.
  const counts = device.uses > 0 || stored.uses > 0
  return counts && device.uses <= stored.uses ? null : device.uses
}

const ClientData = z.object({
  type: z.string(),
  challenge: z.string(),
  origin: z.string(),
  crossOrigin: z.boolean().optional(),
})

const PRESENT = 0x01
const VERIFIED = 0x04
const WITH_CREDENTIAL = 0x40

async function checked(
  given: { clientData: Buffer; authenticatorData: Buffer },
  type: string,
  question: Question,
): Promise<{ uses: number; credentialId: string | null } | null> {
  const client = readClientData(given.clientData)
  if (!client || client.type !== type || client.origin !== question.origin || client.crossOrigin) return null
  if (!(await question.asked(client.challenge))) return null

  const data = given.authenticatorData
  if (data.length < 37 || !data.subarray(0, 32).equals(sha256(new URL(question.origin).hostname))) return null
  const flags = data.readUInt8(32)
  if (!(flags & PRESENT) || !(flags & VERIFIED)) return null
  const uses = data.readUInt32BE(33)
  if (!(flags & WITH_CREDENTIAL) || data.length < 55) return { uses, credentialId: null }
  const id = data.subarray(55, 55 + data.readUInt16BE(53))
  return { uses, credentialId: id.toString('base64url') }
}

function readClientData(bytes: Buffer) {
  try {
    return ClientData.parse(JSON.parse(bytes.toString('utf8')))
  } catch {
    return null
  }
}

function readKey(bytes: Buffer) {
  try {
    const key = createPublicKey({ key: bytes, format: 'der', type: 'spki' })
    return ['ec', 'rsa', 'ed25519'].includes(key.asymmetricKeyType ?? '') ? key : null
  } catch {
    return null
  }
}

const sha256 = (data: Buffer | string) => createHash('sha256').update(data).digest()

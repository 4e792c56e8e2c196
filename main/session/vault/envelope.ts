// Seals a secret so that only the user who sealed it can open it, on any of their devices. The secret's name and where it
// belongs are sealed in with it, so that an envelope that is moved elsewhere doesn't open there.

import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { keyIdOf } from '../../../common/node/vault-key-id'
import type { SecretEnvelope, SecretRecord } from '../account-records'

export type Identity = Pick<SecretRecord, 'name' | 'scope' | 'projectId'>

/**
 * These texts go into every envelope. They never change, since other installations of the same user open the envelopes, too.
 */
const WRAPPING_KEY = 'plovin-arbenza/vault/wrapping-key/v1'
const SECRET = 'plovin-arbenza/secret/v1'

const CIPHER = 'aes-256-gcm'
const CIPHER_OPTIONS = { authTagLength: 16 }

/**
 * The value is encrypted with a random key of its own, the data key. That key is encrypted in turn, with one that is derived
 * from the user's key.
 */
export function seal(value: string, userKey: string, identity: Identity): SecretEnvelope {
  const identityBytes = bytesOf(identity)
  const dataKey = randomBytes(32)
  const salt = randomBytes(16)
  try {
    const content = encrypt(Buffer.from(value), dataKey, identityBytes)
    const wrappedKey = encrypt(dataKey, wrappingKeyOf(userKey, salt), identityBytes)
    return {
      v: 1,
      alg: 'AES-256-GCM',
      kdf: 'HKDF-SHA256',
      keyId: keyIdOf(userKey),
      salt: salt.toString('base64'),
      iv: content.iv,
      tag: content.tag,
      ciphertext: content.text,
      wrapIv: wrappedKey.iv,
      wrapTag: wrappedKey.tag,
      wrappedKey: wrappedKey.text,
    }
  } finally {
    dataKey.fill(0)
  }
}

/** Throws when the key or the identity is another one, and when the envelope is damaged. */
export function open(envelope: SecretEnvelope, userKey: string, identity: Identity): string {
  const { v: version, alg, kdf, salt, iv, tag, ciphertext, wrapIv, wrapTag, wrappedKey } = envelope
  const isKnownFormat = version === 1 && alg === 'AES-256-GCM' && kdf === 'HKDF-SHA256'
  if (!isKnownFormat) throw new Error('Unknown envelope format.')

  const identityBytes = bytesOf(identity)
  const wrappingKey = wrappingKeyOf(userKey, Buffer.from(salt, 'base64'))
  const dataKey = decrypt({ iv: wrapIv, tag: wrapTag, text: wrappedKey }, wrappingKey, identityBytes)
  try {
    return decrypt({ iv, tag, text: ciphertext }, dataKey, identityBytes).toString()
  } finally {
    dataKey.fill(0)
  }
}

const bytesOf = ({ scope, projectId, name }: Identity) =>
  Buffer.from([SECRET, scope, scope === 'project' ? projectId : '', name].join(':'))

const wrappingKeyOf = (userKey: string, salt: Uint8Array) =>
  Buffer.from(hkdfSync('sha256', userKey, salt, WRAPPING_KEY, 32))

/** All fields are in base64. */
interface Encrypted {
  iv: string
  tag: string
  text: string
}

/** `identity` isn't in the result, and yet nobody can decrypt that without it. */
function encrypt(plain: Uint8Array, key: Uint8Array, identity: Uint8Array): Encrypted {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv, CIPHER_OPTIONS).setAAD(identity)
  const text = Buffer.concat([cipher.update(plain), cipher.final()])
  return {
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    text: text.toString('base64'),
  }
}

function decrypt({ iv, tag, text }: Encrypted, key: Uint8Array, identity: Uint8Array): Buffer {
  const decipher = createDecipheriv(CIPHER, key, Buffer.from(iv, 'base64'), CIPHER_OPTIONS)
  decipher.setAAD(identity).setAuthTag(Buffer.from(tag, 'base64'))
  return Buffer.concat([decipher.update(text, 'base64'), decipher.final()])
}

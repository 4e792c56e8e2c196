// Seals a secret so that only the user who sealed it can open it, on any of their devices. What the secret is called
// and where it belongs is sealed in with it: an envelope that is moved elsewhere doesn't open there.

import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto'
import { keyIdOf } from '../../../common/node/vault-key-id'
import type { SecretEnvelope, SecretRecord } from '../account-records'

export type Identity = Pick<SecretRecord, 'name' | 'scope' | 'projectId'>

/** Other installations of the same user open the envelopes: these texts never change. */
const WRAPPING_KEY = 'plovin-arbenza/vault/wrapping-key/v1'
const SECRET = 'plovin-arbenza/secret/v1'

const CIPHER = 'aes-256-gcm'
const TAG = { authTagLength: 16 }

export function seal(value: string, gatewayKey: string, identity: Identity): SecretEnvelope {
  const about = aboutOf(identity)
  const dataKey = randomBytes(32)
  const salt = randomBytes(16)
  try {
    const content = encrypt(Buffer.from(value), dataKey, about)
    const wrapped = encrypt(dataKey, derive(gatewayKey, salt, WRAPPING_KEY, 32), about)
    return {
      v: 1,
      alg: 'AES-256-GCM',
      kdf: 'HKDF-SHA256',
      keyId: keyIdOf(gatewayKey),
      salt: salt.toString('base64'),
      iv: content.iv,
      tag: content.tag,
      ciphertext: content.text,
      wrapIv: wrapped.iv,
      wrapTag: wrapped.tag,
      wrappedKey: wrapped.text,
    }
  } finally {
    dataKey.fill(0)
  }
}

/** Throws when the key or the identity is another one, and when the envelope is damaged. */
export function open(envelope: SecretEnvelope, gatewayKey: string, identity: Identity): string {
  const { v, alg, kdf, iv, tag, ciphertext, wrapIv, wrapTag, wrappedKey } = envelope
  if (v !== 1 || alg !== 'AES-256-GCM' || kdf !== 'HKDF-SHA256') throw new Error('Unknown envelope format.')
  const about = aboutOf(identity)
  const wrappingKey = derive(gatewayKey, Buffer.from(envelope.salt, 'base64'), WRAPPING_KEY, 32)
  const dataKey = decrypt({ iv: wrapIv, tag: wrapTag, text: wrappedKey }, wrappingKey, about)
  try {
    return decrypt({ iv, tag, text: ciphertext }, dataKey, about).toString()
  } finally {
    dataKey.fill(0)
  }
}

const aboutOf = ({ scope, projectId, name }: Identity) =>
  Buffer.from([SECRET, scope, scope === 'project' ? projectId : '', name].join(':'))

const derive = (gatewayKey: string, salt: Uint8Array, purpose: string, bytes: number) =>
  Buffer.from(hkdfSync('sha256', gatewayKey, salt, purpose, bytes))

/** All in base64. */
interface Sealed {
  iv: string
  tag: string
  text: string
}

function encrypt(plain: Uint8Array, key: Uint8Array, about: Uint8Array): Sealed {
  const iv = randomBytes(12)
  const cipher = createCipheriv(CIPHER, key, iv, TAG).setAAD(about)
  const text = Buffer.concat([cipher.update(plain), cipher.final()])
  return {
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    text: text.toString('base64'),
  }
}

function decrypt({ iv, tag, text }: Sealed, key: Uint8Array, about: Uint8Array): Buffer {
  const cipher = createDecipheriv(CIPHER, key, Buffer.from(iv, 'base64'), TAG)
  cipher.setAAD(about).setAuthTag(Buffer.from(tag, 'base64'))
  return Buffer.concat([cipher.update(text, 'base64'), cipher.final()])
}

// Verifies that an installer is the one that the release describes, and that it was signed with the update key.

import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { UpdateFailure } from '../failures'
import type { InstallPlan, ReleaseArtifact } from '../releases'

/** What is signed begins with this, so that a signature for something else never fits an update. */
const PAYLOAD_TAG = 'plovin-update.v1'

interface IntegrityInput {
  product: string
  version: string
  artifact: ReleaseArtifact
  /** From here on, what was downloaded. */
  size: number
  sha256: string
  sha512: string | null
  /** The update key. Null: the signature isn't checked. */
  publicKey: string | null
}

interface Integrity {
  checksumVerified: boolean
  signatureVerified: boolean
}

export function verifyIntegrity(input: IntegrityInput): Integrity {
  const { product, version, artifact, size, sha256, sha512, publicKey } = input
  if (artifact.size !== null && artifact.size !== size) {
    throw new UpdateFailure('size_mismatch', `Downloaded ${size} bytes; the release says ${artifact.size}.`)
  }
  if (artifact.sha256 !== null && artifact.sha256 !== sha256) {
    const start = sha256.slice(0, 12)
    const expectedStart = artifact.sha256.slice(0, 12)
    const message = `The installer's sha256 doesn't match the release (got ${start}…, expected ${expectedStart}…).`
    throw new UpdateFailure('checksum_mismatch', message)
  }
  if (artifact.sha512 !== null && artifact.sha512 !== sha512) {
    throw new UpdateFailure('checksum_mismatch', "The installer's sha512 doesn't match the release.")
  }
  const checksumVerified = artifact.sha256 !== null || artifact.sha512 !== null
  if (publicKey === null) return { checksumVerified, signatureVerified: false }

  verifySignature(publicKey, product, { ...artifact, version, sha256 })
  return { checksumVerified, signatureVerified: true }
}

/**
 * Answers the key to verify with. Fails when that can't be used, or the
 * release isn't signed: both are known before anything is downloaded.
 */
export function requireSignature(publicKey: string, signature: string | null): KeyObject {
  const key = parsePublicKey(publicKey)
  if (!key) {
    throw new UpdateFailure('signature_invalid', "The configured update key isn't an Ed25519 public key.")
  }
  if (!signature) {
    const message = "The release isn't signed, and this app only installs signed releases."
    throw new UpdateFailure('signature_invalid', message)
  }
  return key
}

/** Reads the update key, which may be a PEM block, or only the base64 in it. Null when it isn't an Ed25519 key. */
function parsePublicKey(text: string): KeyObject | null {
  const isPem = text.includes('-----BEGIN')
  const bytes = Buffer.from(text.replace(/\s/g, ''), 'base64')
  try {
    const key = createPublicKey(isPem ? text : { key: bytes, format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519' ? key : null
  } catch {
    return null
  }
}

export const signedPayload = (
  product: string,
  version: string,
  platform: string,
  arch: string,
  sha256: string,
): Buffer => Buffer.from([PAYLOAD_TAG, product, version, platform, arch, sha256].join('\n'))

/** Fails unless the installer was signed with the update key. */
export function verifySignature(
  publicKey: string,
  product: string,
  {
    version,
    platform,
    arch,
    sha256,
    signature,
  }: Pick<InstallPlan, 'version' | 'platform' | 'arch' | 'sha256' | 'signature'>,
): void {
  const key = requireSignature(publicKey, signature)
  const payload = signedPayload(product, version, platform, arch, sha256)
  if (!verify(null, payload, key, Buffer.from(signature!, 'base64'))) {
    throw new UpdateFailure('signature_invalid', "The release's signature doesn't match the update key.")
  }
}

/** The SHA-256 of a file, in lower case hexadecimal digits. */
export async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest('hex')
}

// Proves that an installer is the one that the release describes, and that whoever holds the update key made it.

import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { UpdateFailure } from '../failures'
import type { InstallPlan, ReleaseArtifact } from '../releases'

/** Begins what is signed, so that no signature for something else can pass for an update's. */
const PAYLOAD_TAG = 'plovin-update.v1'

interface IntegrityInput {
  product: string
  version: string
  artifact: ReleaseArtifact
  size: number
  sha256: string
  sha512: string | null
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
    const [got, wanted] = [sha256, artifact.sha256].map(digest => digest.slice(0, 12))
    const message = `The installer's sha256 doesn't match the release (got ${got}…, expected ${wanted}…).`
    throw new UpdateFailure('checksum_mismatch', message)
  }
  if (artifact.sha512 !== null && artifact.sha512 !== sha512) {
    throw new UpdateFailure('checksum_mismatch', "The installer's sha512 doesn't match the release.")
  }
  const checksumVerified = artifact.sha256 !== null || artifact.sha512 !== null
  if (publicKey === null) return { checksumVerified, signatureVerified: false }

  proveSigned(publicKey, product, { ...artifact, version, sha256 })
  return { checksumVerified, signatureVerified: true }
}

/** Without a key or a signature nothing needs to be downloaded first to know that it can't be accepted. */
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

/** A PEM block, or base64 of the key itself. */
function parsePublicKey(text: string): KeyObject | null {
  try {
    const key = text.includes('-----BEGIN')
      ? createPublicKey(text)
      : createPublicKey({
          key: Buffer.from(text.replace(/\s/g, ''), 'base64'),
          format: 'der',
          type: 'spki',
        })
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

/** Fails unless the holder of the update key has signed it. */
export function proveSigned(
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

/** In lower case hexadecimal digits. */
export async function hashFile(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest('hex')
}

// A release, in whichever format the server publishes it, and an installer that was downloaded and verified.

import type { UpdateChannel } from './records'

export const UPDATE_CHANNELS = ['primary', 'beta'] as const satisfies UpdateChannel[]

export const ARTIFACT_KINDS = ['dmg', 'zip', 'exe', 'appimage'] as const
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number]

export interface ReleaseArtifact {
  kind: ArtifactKind
  platform: string
  /** The processor that it is for, as "x64", or "universal". */
  arch: string
  url: string
  fileName: string
  /** Null: the release doesn't say. */
  size: number | null
  /** Checksums in lower case hexadecimal digits. Null when the release file has none. */
  sha256: string | null
  sha512: string | null
  /** Base64 of an Ed25519 signature. */
  signature: string | null
}

export interface Release {
  product: string
  channel: UpdateChannel
  version: string
  releasedAt: string | null
  /** An application older than this is no longer supported. */
  minimumVersion: string | null
  notes: { title: string | null; summary: string | null; url: string | null }
  artifact: ReleaseArtifact
}

/**
 * A verified installer, ready to be installed. Its signature is kept, since it is verified again before: others may
 * be able to write the state file.
 */
export interface InstallPlan {
  version: string
  /** The version that runs now. */
  fromVersion: string
  channel: UpdateChannel
  kind: ArtifactKind
  /** The system and the processor that it is for. The signature covers both. */
  platform: string
  arch: string
  artifactPath: string
  fileName: string
  size: number
  sha256: string
  checksumVerified: boolean
  signatureVerified: boolean
  signature: string | null
  appId: string
  productName: string
  /** The name of the application in the installer. */
  appBundleName: string
  /** What the update replaces. Null for a checkout of the code, which isn't installed. */
  targetAppPath: string | null
  downloadedAt: string
}

export interface ReleaseSource {
  name: 'version-json' | 'manifest-v1'
  latest(channel: UpdateChannel, signal?: AbortSignal): Promise<Release>
}

// What a release is, as every format of release file is read, and what is known of an installer that was verified.

import type { UpdateChannel } from './records'

export const UPDATE_CHANNELS = ['primary', 'beta'] as const satisfies UpdateChannel[]

export const ARTIFACT_KINDS = ['dmg', 'zip', 'exe', 'appimage'] as const
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number]

export interface ReleaseArtifact {
  kind: ArtifactKind
  platform: string
  /** Or "universal". */
  arch: string
  url: string
  fileName: string
  /** Null: the release doesn't say. */
  size: number | null
  /** In lower case hexadecimal digits; null: the release file has none. */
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

/** A verified installer. What verified it stays with it: whoever can write the state file could write that it was. */
export interface InstallPlan {
  version: string
  /** What ran when it was downloaded. */
  fromVersion: string
  channel: UpdateChannel
  kind: ArtifactKind
  /** What the signature says it is for. */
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
  /** What the installer holds. */
  appBundleName: string
  /** Null: what runs isn't installed, so there is nothing to replace. */
  targetAppPath: string | null
  downloadedAt: string
}

export interface ReleaseSource {
  name: 'version-json' | 'manifest-v1'
  latest(channel: UpdateChannel, signal?: AbortSignal): Promise<Release>
}

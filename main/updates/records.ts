// What the screens are told of new versions of the application. Times are ISO 8601 in UTC.

export interface UpdateError {
  code: string
  message: string
  /** Another attempt may succeed. */
  retryable: boolean
  /** The HTTP status, when a server gave one. */
  status?: number
  at: string
}

export interface AvailableUpdate {
  version: string
  currentVersion: string
  channel: UpdateChannel
  releasedAt: string | null
  notes: { title: string | null; summary: string | null; url: string | null }
  /** True when the version that runs is no longer supported. */
  mandatory: boolean
  artifact: { kind: string; fileName: string; size: number | null }
  detectedAt: string
}

export type UpdateChannel = 'primary' | 'beta'

export type DownloadState =
  | { status: 'idle' }
  | {
      status: 'downloading'
      version: string
      receivedBytes: number
      totalBytes: number | null
      /** Null while the size isn't known. */
      percent: number | null
      startedAt: string
    }
  | { status: 'verifying'; version: string; receivedBytes: number }
  | { status: 'ready'; version: string }
  | { status: 'failed'; version: string; error: UpdateError }

export type ApplyState =
  | { status: 'idle' }
  | { status: 'installing'; version: string }
  | { status: 'failed'; version: string; error: UpdateError }

export interface UpdateSnapshot {
  enabled: boolean
  disabledReason: string | null
  /** False for a build that isn't installed, which an update can't replace. */
  canInstall: boolean
  channel: UpdateChannel
  currentVersion: string
  check: {
    status: 'disabled' | 'idle' | 'checking' | 'available' | 'up-to-date' | 'failed'
    lastSuccessAt: string | null
    lastAttemptAt: string | null
    nextCheckAt: string | null
    error: UpdateError | null
  }
  available: AvailableUpdate | null
  download: DownloadState
  apply: ApplyState
}

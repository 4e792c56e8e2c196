// New versions of the application: found, downloaded and installed.

import type { DownloadState, UpdateSnapshot } from '../../updates/records'
import type { Result } from '../result'

export const UpdatesChannels = {
  snapshot: 'updates:snapshot',
  check: 'updates:check',
  download: 'updates:download',
  cancelDownload: 'updates:cancel-download',
  discardDownload: 'updates:discard-download',
  install: 'updates:install',
  versionBefore: 'updates:version-before',
  goBack: 'updates:go-back',
  tellScreen: 'updates:tell-screen',
  changed: 'updates:changed',
} as const

export interface UpdatesRequests {
  'updates:snapshot': () => UpdateSnapshot
  'updates:check': () => UpdateSnapshot
  'updates:download': () => Result<DownloadState>
  'updates:cancel-download': () => void
  'updates:discard-download': () => void
  'updates:install': () => Result<unknown>
  /** The one that the last update has left; null: there is none to go back to. */
  'updates:version-before': () => string | null
  'updates:go-back': () => Result<unknown>
}

export interface UpdatesOneWay {
  /** Whether the window shows a screen, or that it can't: by that a new version is judged. */
  'updates:tell-screen': (stands: boolean) => void
}

export interface UpdatesPushes {
  'updates:changed': (snapshot: UpdateSnapshot) => void
}

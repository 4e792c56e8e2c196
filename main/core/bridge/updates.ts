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
  changed: 'updates:changed',
} as const

export interface UpdatesRequests {
  'updates:snapshot': () => UpdateSnapshot
  'updates:check': () => UpdateSnapshot
  'updates:download': () => Result<DownloadState>
  'updates:cancel-download': () => void
  'updates:discard-download': () => void
  'updates:install': () => Result<unknown>
}

export interface UpdatesPushes {
  'updates:changed': (snapshot: UpdateSnapshot) => void
}

// New versions of the application: found, downloaded and installed.

import type { DownloadState, UpdateSnapshot } from '../../updates/records'
import type { Result } from '../result'
import { ask, channels, news, tell } from './operations'

export const UpdatesChannels = channels('updates:', {
  snapshot: ask<() => UpdateSnapshot>(),
  check: ask<() => UpdateSnapshot>(),
  download: ask<() => Result<DownloadState>>(),
  cancelDownload: ask<() => void>(),
  discardDownload: ask<() => void>(),
  install: ask<() => Result<unknown>>(),
  /** The version that the last update has replaced. Null: there is none to go back to. */
  versionBefore: ask<() => string | null>(),
  goBack: ask<() => Result<unknown>>(),
  /** Whether the window shows a screen, or an error in its place: by that a new version is judged. */
  tellScreen: tell<(stands: boolean) => void>(),
  changed: news<(snapshot: UpdateSnapshot) => void>(),
})

// A support session: what the maker's staff may see, with the user's consent.

import type { CodeCandidate, RemoteSupportStatus } from '../../mcp-support/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const RemoteSupportChannels = channels('remote-support:', {
  status: ask<() => RemoteSupportStatus>(),
  start: ask<() => Result<RemoteSupportStatus>>(),
  stop: ask<() => Result<RemoteSupportStatus>>(),
  /** Whether support may take pictures of the window. */
  setScreenshot: ask<(enabled: boolean) => Result<RemoteSupportStatus>>(),
  /** The projects with a checkout on this computer, whose files could be shared. */
  codeCandidates: ask<() => Result<CodeCandidate[]>>(),
  /** Asks the user in a dialog whether support may read the files of these projects. Null: of all that have a checkout here. */
  allowCode: ask<(projectIds?: string[] | null) => Result<RemoteSupportStatus>>(),
  revokeCode: ask<() => Result<RemoteSupportStatus>>(),
  changed: news<(status: RemoteSupportStatus) => void>(),
})

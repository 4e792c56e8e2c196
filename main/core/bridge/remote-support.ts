// A support session: what the maker's staff may see, with the user's consent.

import type { CodeCandidate, RemoteSupportStatus } from '../../mcp-support/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const RemoteSupportChannels = channels('remote-support:', {
  status: ask<() => RemoteSupportStatus>(),
  start: ask<() => Result<RemoteSupportStatus>>(),
  stop: ask<() => Result<RemoteSupportStatus>>(),
  setScreenshot: ask<(enabled: boolean) => Result<RemoteSupportStatus>>(),
  codeCandidates: ask<() => Result<CodeCandidate[]>>(),
  allowCode: ask<(projectIds?: string[] | null) => Result<RemoteSupportStatus>>(),
  revokeCode: ask<() => Result<RemoteSupportStatus>>(),
  changed: news<(status: RemoteSupportStatus) => void>(),
})

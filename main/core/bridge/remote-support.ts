// A support session: what the maker's staff may see, with the user's consent.

import type { CodeCandidate, RemoteSupportStatus } from '../../mcp-support/records'
import type { Result } from '../result'

export const RemoteSupportChannels = {
  status: 'remote-support:status',
  start: 'remote-support:start',
  stop: 'remote-support:stop',
  setScreenshot: 'remote-support:set-screenshot',
  codeCandidates: 'remote-support:code-candidates',
  allowCode: 'remote-support:allow-code',
  revokeCode: 'remote-support:revoke-code',
  changed: 'remote-support:changed',
} as const

export interface RemoteSupportRequests {
  'remote-support:status': () => RemoteSupportStatus
  'remote-support:start': () => Result<RemoteSupportStatus>
  'remote-support:stop': () => Result<RemoteSupportStatus>
  'remote-support:set-screenshot': (enabled: boolean) => Result<RemoteSupportStatus>
  'remote-support:code-candidates': () => Result<CodeCandidate[]>
  'remote-support:allow-code': (projectIds?: string[] | null) => Result<RemoteSupportStatus>
  'remote-support:revoke-code': () => Result<RemoteSupportStatus>
}

export interface RemoteSupportPushes {
  'remote-support:changed': (status: RemoteSupportStatus) => void
}

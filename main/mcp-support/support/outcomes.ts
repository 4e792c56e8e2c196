// Words for the user why a support session has ended, or couldn't begin.

import { CLOSE } from '../../../common/support'
import type { RemoteSupportStatus } from '../records'
import type { TunnelEnd } from './tunnel'

export type Outcome = Pick<RemoteSupportStatus, 'phase' | 'endedReason' | 'lastError'>

export const endedOutcome = (endedReason: string, message?: string): Outcome => ({
  phase: 'ended',
  endedReason,
  lastError: message ? { code: endedReason, message } : null,
})

const unavailableOutcome = (code: string, message: string): Outcome => ({
  phase: 'unavailable',
  endedReason: null,
  lastError: { code, message },
})

const AUTH_FAILED = endedOutcome(
  'auth_failed',
  'Plovin couldn’t confirm your session. Sign in again, then start remote support again.',
)
const DISABLED = unavailableOutcome('disabled', 'Remote support is turned off on the Plovin side right now.')

/** By the code with which the server has closed the connection for good. The one that is missing here means “expired”. */
const CLOSED: Partial<Record<number, Outcome>> = {
  [CLOSE.auth]: AUTH_FAILED,
  [CLOSE.disabled]: DISABLED,
  [CLOSE.codeInUse]: endedOutcome(
    'code_in_use',
    'That support code is in use by another account. Start again for a new code.',
  ),
}

/** By the reason why the server hasn't let the connection open at all. */
const REFUSED: Partial<Record<string, Outcome>> = {
  auth: AUTH_FAILED,
  disabled: DISABLED,
  refused: unavailableOutcome('refused', 'Plovin refused the remote support connection.'),
}

export function outcomeOf(end: TunnelEnd): Outcome {
  switch (end.kind) {
    case 'closed':
      return CLOSED[end.code] ?? endedOutcome('expired')
    case 'refused':
      return (
        REFUSED[end.verdict] ??
        unavailableOutcome('unsupported', 'The Plovin server doesn’t offer remote support yet.')
      )
    case 'offline':
      return unavailableOutcome('offline', 'Can’t reach Plovin. Check your connection and try again.')
    // The server has ended the session with a message that says why.
    case 'end':
      return end.reason === 'replaced'
        ? endedOutcome('replaced', 'Remote support started on another computer with this account.')
        : endedOutcome(end.reason)
    // "signed_out" or "expired": the screens have words for these.
    default:
      return endedOutcome(end.kind)
  }
}

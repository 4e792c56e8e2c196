// What can go wrong with an update. All that fails in the updater fails with an `UpdateFailure`.

import { messageOf } from '../core/result'
import type { UpdateError } from './records'

type FailureCode =
  | 'http'
  | 'network'
  | 'timeout'
  | 'invalid_response'
  /** A release has nothing for this system. */
  | 'no_artifact'
  | 'size_mismatch'
  | 'checksum_mismatch'
  | 'signature_invalid'
  | 'cancelled'
  /** There is nothing to download or to install, or this application can't be replaced. */
  | 'unavailable'
  | 'disabled'
  | 'storage'
  | 'install_failed'

/** After these failures, another attempt would fail in the same way, or the user doesn't want one. */
const PERMANENT: ReadonlySet<FailureCode> = new Set<FailureCode>([
  'invalid_response',
  'no_artifact',
  'size_mismatch',
  'checksum_mismatch',
  'signature_invalid',
  'cancelled',
  'unavailable',
  'disabled',
])

interface FailureDetails {
  retryable?: boolean
  status?: number
  /** How long the server asks to wait before the next attempt. */
  retryAfterMs?: number
  cause?: unknown
}

export class UpdateFailure extends Error {
  override name = 'UpdateFailure'
  readonly code: FailureCode
  readonly retryable: boolean
  readonly status?: number
  readonly retryAfterMs?: number

  constructor(
    code: FailureCode,
    message: string,
    { retryable, status, retryAfterMs, cause }: FailureDetails = {},
  ) {
    super(message, { cause })
    this.code = code
    this.retryable = retryable ?? !PERMANENT.has(code)
    this.status = status
    this.retryAfterMs = retryAfterMs
  }
}

export const installFailed = (message: string) => new UpdateFailure('install_failed', message)
export const cancelled = () => new UpdateFailure('cancelled', 'Cancelled.')

export function asFailure(thrown: unknown, code: FailureCode = 'network'): UpdateFailure {
  if (thrown instanceof UpdateFailure) return thrown
  return new UpdateFailure(code, messageOf(thrown), { cause: thrown })
}

/** The failure in the form in which screens and the state file get it. `time` is when it happened. */
export const toError = (
  { code, message, retryable, status }: UpdateFailure,
  time = new Date(),
): UpdateError => ({
  code,
  message,
  retryable,
  ...(status !== undefined && { status }),
  at: time.toISOString(),
})

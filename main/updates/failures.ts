// What can go wrong with an update. Everything that fails here fails with one of these.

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

/** Another attempt would end the same way. */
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

interface Facts {
  retryable?: boolean
  status?: number
  /** What the server asks to wait. */
  retryAfterMs?: number
  cause?: unknown
}

export class UpdateFailure extends Error {
  override name = 'UpdateFailure'
  readonly code: FailureCode
  readonly retryable: boolean
  readonly status?: number
  readonly retryAfterMs?: number

  constructor(code: FailureCode, message: string, { retryable, status, retryAfterMs, cause }: Facts = {}) {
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

/** As the screens and the state file have it. */
export const toError = (
  { code, message, retryable, status }: UpdateFailure,
  at = new Date(),
): UpdateError => ({
  code,
  message,
  retryable,
  ...(status !== undefined && { status }),
  at: at.toISOString(),
})

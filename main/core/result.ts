// How an expected failure travels between areas and to the screens: as a value, never as an exception.

import type { WayOn } from '../../common/way-on'

export { inIntegrations, type WayOn, wayOf } from '../../common/way-on'

export interface Failure {
  /** What callers decide by, in snake_case: not_found, conflict, network_error … */
  code: string
  /** A whole sentence for the user. Nothing is decided by it, so it can be worded anew at any time. */
  message: string
  /** Facts about the failure. Under `way`, there is a `WayOn`: where the user can mend it. */
  data?: Record<string, unknown>
}

export type Result<T> = { ok: true; data: T } | { ok: false; error: Failure }

export const ok = <T>(data: T): Result<T> => ({ ok: true, data })

export const fail = (code: string, message: string, data?: Record<string, unknown>): Result<never> => ({
  ok: false,
  error: data ? { code, message, data } : { code, message },
})

export const newFailure = (code: string, message: string, way?: WayOn | null): Failure => ({
  code,
  message,
  ...(way && { data: { way } }),
})

/** The failure with another sentence, which tells it as a part of something larger. */
export const about = (failure: Failure, message: string): Failure => ({ ...failure, message })

/** How a failure travels inside a module that throws. */
export class Failed extends Error {
  constructor(
    readonly failure: Failure,
    options?: ErrorOptions,
  ) {
    super(failure.message, options)
  }
}

/** The message of whatever was thrown: that needn't be an Error. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** Makes a value of whatever was thrown: the failure inside a `Failed`. Errors that nobody has expected get the code "error". */
export const failureOf = (error: unknown): Failure =>
  error instanceof Failed ? error.failure : { code: 'error', message: messageOf(error) }

// How an expected failure travels between areas and to the screens: as a value, never as an exception.

export interface Failure {
  /** What callers decide by, in snake_case: not_found, conflict, network_error … */
  code: string
  /** A whole sentence for the user. */
  message: string
  data?: Record<string, unknown>
}

export type Result<T> = { ok: true; data: T } | { ok: false; error: Failure }

export const ok = <T>(data: T): Result<T> => ({ ok: true, data })

export const fail = (code: string, message: string, data?: Record<string, unknown>): Result<never> => ({
  ok: false,
  error: data ? { code, message, data } : { code, message },
})

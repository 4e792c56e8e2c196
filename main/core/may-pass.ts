// Whether a failure passes by itself, so that the same may go well in a moment. What passes for one caller alone is handed in.

const CODES = ['network_error', 'unavailable', 'internal_error', 'rate_limited']

export const mayPass = ({ code }: { code: string }, also: readonly string[] = []): boolean =>
  CODES.includes(code) || also.includes(code)

const STATUSES = [408, 425, 429]

export const statusMayPass = (status: number): boolean => status >= 500 || STATUSES.includes(status)

const WORDS = /fetch failed|ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|socket hang up/i

/** For programs and libraries that say only in words what went wrong. */
export const wordsMayPass = (said: string, also?: RegExp): boolean =>
  WORDS.test(said) || also?.test(said) === true

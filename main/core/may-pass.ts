// Whether a failure may pass by itself, so that it is worth trying again in a moment. Callers can add what passes for them.

const CODES = ['network_error', 'unavailable', 'internal_error', 'rate_limited']

export const mayPass = ({ code }: { code: string }, moreCodes: readonly string[] = []): boolean =>
  CODES.includes(code) || moreCodes.includes(code)

const STATUSES = [408, 425, 429]

export const statusMayPass = (status: number): boolean => status >= 500 || STATUSES.includes(status)

const WORDS = /fetch failed|ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|socket hang up/i

/** For programs and libraries that say only in words what went wrong. */
export const wordsMayPass = (message: string, moreWords?: RegExp): boolean =>
  WORDS.test(message) || moreWords?.test(message) === true

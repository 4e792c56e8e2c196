// Decides whether a failed turn of an agent is worth another try, and after how long.

import { config } from '../core/config'
import { wordsMayPass } from '../core/may-pass'
import { failureKindOf } from '../pipeline'

export const MAX_ATTEMPTS = 3

const DEFAULT_BASE_MS = 5000

/** Words of errors that usually pass by themselves. */
const TRANSIENT =
  /\b5\d\d\b|overloaded|temporarily|unavailable|network error|bad gateway|gateway timeout|stream disconnected|connection (?:closed|reset|lost|error)|(?:^|: )terminated\b/i

/** Whether the failure may pass by itself. A stop, a usage limit, a missing tool or a crash won't, and they have kinds of their own. */
export const isTransient = ({ code, error }: { code: string | null; error: string | null }): boolean =>
  failureKindOf(code) === 'error' && wordsMayPass(error ?? '', TRANSIENT)

const ADVICE = /(?:^|[\s·;,—–-]+)(?:please |then )*(?:try again|retry)\b.*$/i

/** The first sentence of a failure, without advice such as "please try again": the caller says itself what happens next. */
export function reasonWithoutAdvice(message: string): string {
  const [first = ''] = message.split(/\.\s+(?=\p{Lu})/u)
  return (first.replace(ADVICE, '') || first).replace(/[\s.…]+$/, '')
}

export const retryDelayMs = (attempt: number, base = config().retryBaseMs ?? DEFAULT_BASE_MS): number =>
  base * 2 ** (attempt - 1)

/** "45 s", "2 min 30 s" */
export function waitText(ms: number): string {
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds} s`
  const minutes = `${Math.floor(seconds / 60)} min`
  return seconds % 60 ? `${minutes} ${seconds % 60} s` : minutes
}

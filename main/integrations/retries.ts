// Which failures of an agent's turn pass by themselves, and how long to wait before the next try.

import { config } from '../core/config'
import { wordsMayPass } from '../core/may-pass'
import { kindOf } from '../pipeline'

export const MAX_ATTEMPTS = 3

const DEFAULT_BASE_MS = 5000

const TRANSIENT =
  /\b5\d\d\b|overloaded|temporarily|unavailable|network error|bad gateway|gateway timeout|stream disconnected|connection (?:closed|reset|lost|error)|(?:^|: )terminated\b/i

/** A stop, a limit, a missing tool and a program that ended badly would only come again. Services have many more codes. */
export const isTransient = ({ code, error }: { code: string | null; error: string | null }): boolean =>
  kindOf(code) === 'error' && wordsMayPass(error ?? '', TRANSIENT)

const ADVICE = /(?:^|[\s·;,—–-]+)(?:please |then )*(?:try again|retry)\b.*$/i

/** The first sentence of a failure, without the advice to try again: what comes next is said beside it. */
export function reasonWithoutAdvice(message: string): string {
  const [first = ''] = message.split(/\.\s+(?=\p{Lu})/u)
  return (first.replace(ADVICE, '') || first).replace(/[\s.…]+$/, '')
}

export const retryDelayMs = (attempt: number, base = config().retryBaseMs ?? DEFAULT_BASE_MS): number =>
  base * 2 ** (attempt - 1)

export function waitText(ms: number): string {
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${seconds} s`
  const rest = seconds % 60
  return `${Math.floor(seconds / 60)} min${rest ? ` ${rest} s` : ''}`
}

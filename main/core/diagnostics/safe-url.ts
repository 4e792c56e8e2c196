// Makes addresses and texts fit for the log: no secret, and no longer than a reader needs.

import { redact, redactPieces } from '../process/redact'

/** The longest message or argument kept. */
const LINE_CAP = 2000

/** Longer texts are read only so far. */
const READ_CAP = 20 * LINE_CAP

const SENSITIVE = /token|key|secret|password|auth|code|bearer/i
const LONGEST_VALUE = 80

/** In an address, whoever it belongs to: "https://name:password@host". */
const PASSWORD = /(:\/\/[^\s/:@]*:)[^\s/]+@/g

/** Redacted before it is cut, or the start of a secret could stand at the end. */
export function clean(text: string): string {
  const known = text.length > READ_CAP ? redactPieces().take(text.slice(0, READ_CAP)) : redact(text)
  const safe = known.replace(PASSWORD, '$1[redacted]@')
  return safe.length > LINE_CAP ? `${safe.slice(0, LINE_CAP)}…` : safe
}

export function safeUrl(address: string): string {
  if (!URL.canParse(address)) return clean(address.split(/[?#]/, 1)[0] ?? '')
  const { protocol, host, pathname, search, searchParams } = new URL(address)
  const query = [...searchParams].map(([name, value]) => [
    name,
    isTelling(name, value) ? '[redacted]' : value,
  ])
  const told = query.some(([, value], at) => value !== [...searchParams][at]?.[1])
  return clean(`${protocol}//${host}${safePath(pathname)}${told ? `?${new URLSearchParams(query)}` : search}`)
}

const isTelling = (name: string, value: string) =>
  SENSITIVE.test(name) || value.length > LONGEST_VALUE || redact(value) !== value

/** A secret is registered as it is, and stands encoded in a path. */
function safePath(path: string): string {
  try {
    const plain = decodeURIComponent(path)
    const safe = redact(plain)
    return safe === plain ? path : safe
  } catch {
    return path
  }
}

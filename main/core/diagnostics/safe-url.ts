// Makes addresses and texts fit for the log: no secret, and no longer than a reader needs.

import { redact, redactPieces } from '../process/redact'

/** In characters: the longest message or argument that is written down. */
const LINE_CAP = 2000

/** In characters: of a longer text, only the beginning is searched for secrets, and nothing else is used. */
const READ_CAP = 20 * LINE_CAP

/** A part of an address's query with such a name may be a secret. */
const SENSITIVE = /token|key|secret|password|auth|code|bearer/i
/** In characters. A longer value in a query may be a secret, whatever its name. */
const LONGEST_VALUE = 80

/** The password in an address such as "https://name:password@host". */
const PASSWORD = /(:\/\/[^\s/:@]*:)[^\s/]+@/g

/** Secrets are replaced before the text is cut, or the first half of one could stand at its end. */
export function clean(text: string): string {
  const redacted = text.length > READ_CAP ? redactPieces().take(text.slice(0, READ_CAP)) : redact(text)
  const safe = redacted.replace(PASSWORD, '$1[redacted]@')
  return safe.length > LINE_CAP ? `${safe.slice(0, LINE_CAP)}…` : safe
}

export function safeUrl(address: string): string {
  if (!URL.canParse(address)) return clean(address.split(/[?#]/, 1)[0] ?? '')
  const { protocol, host, pathname, search, searchParams } = new URL(address)
  return clean(`${protocol}//${host}${safePath(pathname)}${safeQuery(search, searchParams)}`)
}

/** A query without secrets stays as it was written. */
function safeQuery(search: string, params: URLSearchParams): string {
  const fields = [...params]
  const safeFields = fields.map(([name, value]) => [name, mayBeSecret(name, value) ? '[redacted]' : value])
  const hasSecret = fields.some(([, value], index) => value !== safeFields[index]?.[1])
  return hasSecret ? `?${new URLSearchParams(safeFields)}` : search
}

const mayBeSecret = (name: string, value: string) =>
  SENSITIVE.test(name) || value.length > LONGEST_VALUE || redact(value) !== value

/** The path is decoded before secrets are looked for: they are registered as they are, and stand encoded in a path. */
function safePath(path: string): string {
  try {
    const plain = decodeURIComponent(path)
    const safe = redact(plain)
    return safe === plain ? path : safe
  } catch {
    return path
  }
}

// Finds hints in a product's own log on why it doesn't answer: where it listens, which services it can't reach, and which
// variables it lacks. Visitors of the product can have a part in that log, so nothing here is certain.

import type { ListeningPort } from '../../../deploy/compose/listening-ports'
import { isVariableName } from '../../common/deploying/setup/variables'

const LOOPBACK = String.raw`localhost|127\.0\.0\.1|\[?::1\]?`
const IS_LOOPBACK = new RegExp(`^(?:${LOOPBACK})$`, 'i')

const unique = <T>(all: readonly T[]): T[] => [...new Set(all)]

// ── Where it listens ─────────────────────────────────────────────────────────────────────────────────────────────

const LISTENING_WORD = String.raw`\b(?:listening|listen|running|started|starting|serving|ready|available|bound)\b`
const ADDRESS = String.raw`(?:[a-z]+://)?(\[[\da-f:]*\]|[\w.*-]*|::):(\d{2,5})\b`
/** Each finds a host and a port. The last one has an empty group where the others have the host, since such lines name none. */
const LISTENS = [
  new RegExp(String.raw`${LISTENING_WORD}.{0,60}?\b(?:on|at)\b:?\s*${ADDRESS}`, 'gi'),
  new RegExp(String.raw`\b(?:Local|Network):\s*${ADDRESS}`, 'gi'),
  new RegExp(String.raw`${LISTENING_WORD}.{0,60}?\bport(?:s|\(s\))?()[:\s]+(\d{2,5})\b`, 'gi'),
]

/** The ports on which the product says that it listens, in the log's order. `loopback`: only on localhost. */
export function listeningPorts(logs: string): ListeningPort[] {
  const ports = new Map<number, boolean>()
  for (const line of logs.split('\n')) {
    // "Connected to the cache running at localhost:6379" tells of another program's port.
    if (/\bconnect/i.test(line)) continue
    for (const [, host = '', digits] of LISTENS.flatMap(pattern => [...line.matchAll(pattern)])) {
      const port = Number(digits)
      if (port >= 80 && port <= 65_535) ports.set(port, IS_LOOPBACK.test(host) && (ports.get(port) ?? true))
    }
  }
  return [...ports].map(([port, loopback]) => ({ port, loopback }))
}

// ── What it can't reach ──────────────────────────────────────────────────────────────────────────────────────────

/** The usual ports of databases, queues and other services. */
const SERVICES = [3306, 5432, 6379, 27_017, 5672, 1025, 9200, 9000, 11_211, 7700]
const REFUSED = /refused|ECONNREFUSED|can(?:no|['’])t (?:reach|connect)/i
const LOCAL_PORT = new RegExp(String.raw`(?:${LOOPBACK})(?::|\W.{0,60}?\bport )(\d{2,5})\b`, 'gi')

/** Ports of services that the product looks for on localhost, which is its own container, and doesn't find there. */
export function localhostRefused(logs: string): number[] {
  const lines = logs.split('\n')
  const ports = lines.flatMap((line, index) => {
    if (!REFUSED.test(line)) return []
    // PHP names neither address nor port when MySQL doesn't answer.
    if (/SQLSTATE\[HY000\] \[2002\] Connection refused/.test(line)) return [3306]
    const portsInLine = [...line.matchAll(LOCAL_PORT)]
    // Some programs name the address only in the next line.
    const matches = portsInLine.length ? portsInLine : [...(lines[index + 1] ?? '').matchAll(LOCAL_PORT)]
    return matches.map(([, port]) => Number(port))
  })
  return unique(ports).filter(port => SERVICES.includes(port))
}

// ── What it hasn't been given ────────────────────────────────────────────────────────────────────────────────────

const MISSING = [
  /Environment variable not found: (\w+)/g,
  /"([A-Z][A-Z\d_]+)" is required/g,
  /^[^\w\n]*([A-Z][A-Z\d_]+)["']?: \[?\s*["']?(?:Required|Invalid input: expected \w+, received undefined)/gm,
  /"path": \[\s*"(\w+)"\s*\],\s*"message": "(?:Required|Invalid input: expected \w+, received undefined)"/g,
  /KeyError: '([A-Z][A-Z\d_]+)'/g,
  /Set the (\w+) environment variable/g,
  // \b is for speed: a log may have a whole picture in one line, and without \b the search would begin anew at each letter.
  /\b(\w+) not found\. Declare it as envvar/g,
  /required key (\w+) missing value/g,
  /environment variable ["'`“]?(\w+)["'`”]? (?:is|was|has) (?:not|required|missing|undefined)/gi,
  /\b([A-Z][A-Z\d_]+) environment variable (?:is|was) (?:not|required|missing)/g,
  /\b([A-Z][A-Z\d]*_[A-Z\d_]+)["'`”]? (?:(?:is|was) (?:not (?:set|defined|provided|configured)|undefined|missing|required)|must be (?:set|defined|provided))\b/g,
  /\b[Mm]issing (?:required )?(?:value for )?["'`“]?([A-Z][A-Z\d]*_[A-Z\d_]+)/g,
  /Could not resolve placeholder '([\w.-]+)/g,
  /^(\w+)\n\s+Field required \[type=missing/gm,
]

const PHRASES: [said: string, name: string][] = [
  ['No application encryption key has been specified', 'APP_KEY'],
  ['Missing `secret_key_base`', 'SECRET_KEY_BASE'],
]

const HEADING = /missing (?:required )?env(?:ironment)? var(?:iable)?(?:s|\(s\))?\b/i
const MOST_LISTED = 15
const LONGEST_NAME = 80

export function missingVariables(logs: string): string[] {
  const names = [
    ...MISSING.flatMap(pattern => [...logs.matchAll(pattern)].map(([, name = '']) => name)),
    ...PHRASES.flatMap(([said, name]) => (logs.includes(said) ? name : [])),
    ...listedNames(logs.split('\n')),
  ].map(name => name.toUpperCase().replace(/[.-]/g, '_'))
  return unique(names).filter(name => name.length >= 3 && name.length <= LONGEST_NAME && isVariableName(name))
}

/** Names behind a heading such as "Missing environment variables:", in the same line or in the lines below it. */
function listedNames(lines: readonly string[]): string[] {
  const headingIndex = lines.findIndex(line => HEADING.test(line))
  if (headingIndex < 0) return []
  const headingLine = lines[headingIndex]!
  const behindHeading = headingLine.slice(headingLine.search(HEADING)).replace(HEADING, '')
  const below = lines.slice(headingIndex + 1, headingIndex + 1 + MOST_LISTED)
  const end = below.findIndex(line => !/^\W*[A-Z][A-Z\d_]{2,}\b/.test(line))
  const listed = below.slice(0, end < 0 ? below.length : end)
  return [
    ...(behindHeading.match(/\b[A-Z][A-Z\d_]{2,}\b/g) ?? []),
    ...listed.map(line => /[A-Z][A-Z\d_]+/.exec(line)![0]),
  ]
}

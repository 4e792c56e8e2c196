// A short, rolling record of what the main process did, in memory and in one file. It serves the user, who can save
// a copy, and a support session, which reads it here. Whatever happens to the file, recording disturbs nobody.

import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { objectIn } from '../../../common/json'
import { replaceFile } from '../../../common/node/replace-file'
import { clean, safeUrl } from './safe-url'

/** How far back the log reaches. */
const WINDOW_MS = 5 * 60_000
export const LOG_FILE = 'client.jsonl'
const COMPACT_EVERY = 40
export const COMPACT_MS = 30_000
const HOLD_MAX_EVENTS = 20_000
const HOLD_MAX_BYTES = 8 * 1024 * 1024
const READ_LIMIT = 100
const READ_LIMIT_MAX = 200
const ARGUMENTS_KEPT = 16

const LEVEL_RANK: Readonly<Record<string, number>> = { info: 0, warn: 1, error: 2 }

export interface NewEvent {
  ts?: string
  level: 'info' | 'warn' | 'error'
  kind: 'console' | 'http' | 'cli' | 'uncaught' | 'renderer'
  message?: string
  url?: string
  method?: string
  /** 0: no response came. */
  status?: number
  ms?: number
  bin?: string
  args?: readonly string[]
  code?: number | null
  [field: string]: string | number | boolean | null | undefined | readonly string[]
}

export interface DiagnosticsEvent extends NewEvent {
  ts: string
}

export interface DiagnosticsQuery {
  since?: string
  /** The lowest level wanted. */
  level?: string
  kind?: string
  search?: string
  /** What of each text may be searched, when whoever asks doesn't see all of it. */
  searchable?: (texts: string[]) => string[]
  /** `nextCursor` of the page before: pages go back in time. */
  cursor?: string
  limit?: number
}

export interface DiagnosticsPage {
  entries: DiagnosticsEvent[]
  nextCursor: string | null
  oldest: string | null
  total: number
}

interface Entry {
  seq: number
  event: DiagnosticsEvent
  line: string
}

export function openLog(folder: string, now: () => number = Date.now, windowMs = WINDOW_MS) {
  const dir = folder.replace(/\/+$/, '')
  const file = `${dir}/${LOG_FILE}`
  const holds = new Set<{ since: number }>()
  let entries = earlierEntries(file)
  let seq = entries.length
  let recorded = 0
  let writing = true
  let busy = false

  function record(event: NewEvent): void {
    // What the log itself prints on the console must not come back.
    if (busy) return
    busy = true
    try {
      const entry = entryOf(++seq, { ...event, ts: event.ts ?? new Date(now()).toISOString() })
      entries.push(entry)
      append(entry)
      // A tenth of a long log: rewriting all of it for every few events would cost its square.
      if (++recorded >= Math.max(COMPACT_EVERY, entries.length / 10)) compact()
    } catch {
      // The log is there for others; it has no trouble of its own to tell them.
    } finally {
      busy = false
    }
  }

  function append(entry: Entry): void {
    try {
      appendFileSync(file, entry.line, { mode: 0o600 })
      writing = true
    } catch (error) {
      if (writing) console.error(`[plovin] diagnostics: couldn’t write ${file}: ${(error as Error).message}`)
      writing = false
    }
  }

  /** Forgets what is too old and writes the rest anew. */
  function compact(): void {
    const start = Math.min(now(), ...[...holds].map(hold => hold.since)) - windowMs
    entries = entries.filter(({ event }) => Date.parse(event.ts) >= start)
    if (holds.size) entries = newest(entries)
    recorded = 0
    try {
      mkdirSync(dir, { recursive: true })
      replaceFile(file, entries.map(entry => entry.line).join(''), { mode: 0o600, flush: false })
    } catch {
      // The next compaction tries again.
    }
  }

  /** Keeps what a support session may need, from one window before now until it is released. */
  function hold(): () => void {
    const held = { since: now() }
    holds.add(held)
    return () => void holds.delete(held)
  }

  const read = (query: DiagnosticsQuery = {}) => page(entries, query)

  compact()
  return { dir, file, record, compact, hold, read }
}

function entryOf(seq: number, fields: DiagnosticsEvent): Entry {
  const safe = Object.entries(fields).map(([name, value]) => {
    if (name === 'ts') return [name, value]
    if (typeof value === 'string') return [name, name === 'url' ? safeUrl(value) : clean(value)]
    return [name, Array.isArray(value) ? value.slice(0, ARGUMENTS_KEPT).map(clean) : value]
  })
  const event: DiagnosticsEvent = { ts: fields.ts, ...Object.fromEntries(safe) }
  return { seq, event, line: `${JSON.stringify(event)}\n` }
}

function earlierEntries(file: string): Entry[] {
  let text = ''
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return []
  }
  return text
    .split('\n')
    .map(parseEvent)
    .filter(event => event !== null)
    .map((event, at) => ({ seq: at + 1, event, line: `${JSON.stringify(event)}\n` }))
}

function parseEvent(line: string): DiagnosticsEvent | null {
  const event = objectIn<DiagnosticsEvent>(line)
  const isWhole = [event?.ts, event?.level, event?.kind].every(field => typeof field === 'string')
  return isWhole ? (event as DiagnosticsEvent) : null
}

/** As many of the latest as a held log may have. */
function newest(entries: Entry[]): Entry[] {
  let bytes = 0
  let first = entries.length
  while (first > 0 && entries.length - first < HOLD_MAX_EVENTS) {
    bytes += Buffer.byteLength(entries[first - 1]?.line ?? '')
    if (bytes > HOLD_MAX_BYTES) break
    first--
  }
  return entries.slice(first)
}

/** One that is searched for lies in none of the gaps between them. */
const textOf = ({ message, url, bin, args }: DiagnosticsEvent) =>
  [message, url, bin, args?.join(' ')].filter(Boolean).join('\n\0')

function page(entries: Entry[], query: DiagnosticsQuery): DiagnosticsPage {
  const since = Date.parse(query.since ?? '')
  const rank = LEVEL_RANK[query.level ?? ''] ?? 0
  const search = query.search?.trim().toLowerCase()
  const has = (text: string) => !search || text.toLowerCase().includes(search)
  const found = entries.filter(({ event }) => {
    if (Date.parse(event.ts) < since || (query.kind && event.kind !== query.kind)) return false
    if ((LEVEL_RANK[event.level] ?? 0) < rank) return false
    return has(textOf(event))
  })
  const open = search ? query.searchable?.(found.map(({ event }) => textOf(event))) : null
  const matching = open ? found.filter((_, at) => has(open[at] ?? '')) : found
  const cursor = /^\d+$/.test(query.cursor ?? '') ? Number(query.cursor) : Number.POSITIVE_INFINITY
  const before = matching.filter(entry => entry.seq < cursor)
  const limit = Math.min(Math.max(Math.floor(query.limit || READ_LIMIT), 1), READ_LIMIT_MAX)
  const shown = before.slice(-limit)
  return {
    entries: shown.map(({ event }) => structuredClone(event)),
    nextCursor: before.length > shown.length ? String(shown[0]?.seq) : null,
    oldest: entries[0]?.event.ts ?? null,
    total: matching.length,
  }
}

// A short, rolling record of what the main process did, in memory and in one file. It serves the user, who can save
// a copy, and a support session, which reads it here. Whatever happens to the file, recording disturbs nobody.

import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { objectIn } from '../../../common/json'
import { replaceFile } from '../../../common/node/replace-file'
import { clean, safeUrl } from './safe-url'

/** How far back the log reaches. */
const WINDOW_MS = 5 * 60_000
export const LOG_FILE = 'client.jsonl'
/** After so many events, and so many milliseconds, the log forgets what is too old. */
const COMPACT_EVERY = 40
export const COMPACT_MS = 30_000
/** The most that the log has while a support session makes it keep more. */
const HOLD_MAX_EVENTS = 20_000
const HOLD_MAX_BYTES = 8 * 1024 * 1024
/** How many events a page has, when whoever asks names no limit, and at most. */
const READ_LIMIT = 100
const READ_LIMIT_MAX = 200
/** Of a program's arguments, so many are written down. */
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
  /** The lowest level: "warn" gives warnings and errors. */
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
  let lastSeq = entries.length
  let sinceCompaction = 0
  /** Whether the last event got into the file: of several failures in a row, only the first is told. */
  let canWrite = true
  let isRecording = false

  function record(event: NewEvent): void {
    // What the log itself prints on the console must not come back.
    if (isRecording) return
    isRecording = true
    try {
      const entry = entryOf(++lastSeq, { ...event, ts: event.ts ?? new Date(now()).toISOString() })
      entries.push(entry)
      append(entry)
      sinceCompaction++
      // A tenth of a long log: rewriting all of it for every few events would cost its square.
      if (sinceCompaction >= Math.max(COMPACT_EVERY, entries.length / 10)) compact()
    } catch {
      // Whoever records something has no use for the log's own failures.
    } finally {
      isRecording = false
    }
  }

  function append(entry: Entry): void {
    try {
      appendFileSync(file, entry.line, { mode: 0o600 })
      canWrite = true
    } catch (error) {
      if (canWrite) console.error(`[plovin] diagnostics: couldn’t write ${file}: ${(error as Error).message}`)
      canWrite = false
    }
  }

  /** Forgets what is too old and writes the rest anew. */
  function compact(): void {
    const holdStarts = [...holds].map(hold => hold.since)
    const oldestKept = Math.min(now(), ...holdStarts) - windowMs
    entries = entries.filter(({ event }) => Date.parse(event.ts) >= oldestKept)
    if (holds.size) entries = newestWithinLimits(entries)
    sinceCompaction = 0
    try {
      mkdirSync(dir, { recursive: true })
      replaceFile(file, entries.map(entry => entry.line).join(''), { mode: 0o600, flush: false })
    } catch {
      // The next compaction tries again.
    }
  }

  /**
   * Keeps what a support session may need: all events from `windowMs` before now until the function that this answers is
   * called.
   */
  function hold(): () => void {
    const newHold = { since: now() }
    holds.add(newHold)
    return () => void holds.delete(newHold)
  }

  const read = (query: DiagnosticsQuery = {}) => pageOf(entries, query)

  compact()
  return { dir, file, record, compact, hold, read }
}

/** The event as it is kept: without secrets, and no longer than a reader needs. */
function entryOf(seq: number, fields: DiagnosticsEvent): Entry {
  const safeFields = Object.entries(fields).map(([name, value]) => [name, safeValue(name, value)])
  const event: DiagnosticsEvent = { ts: fields.ts, ...Object.fromEntries(safeFields) }
  return { seq, event, line: `${JSON.stringify(event)}\n` }
}

function safeValue(name: string, value: NewEvent[string]): NewEvent[string] {
  if (name === 'ts') return value
  if (typeof value === 'string') return name === 'url' ? safeUrl(value) : clean(value)
  return Array.isArray(value) ? value.slice(0, ARGUMENTS_KEPT).map(clean) : value
}

/** What an earlier start of the application has written. */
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
    .map((event, index) => ({ seq: index + 1, event, line: `${JSON.stringify(event)}\n` }))
}

function parseEvent(line: string): DiagnosticsEvent | null {
  const event = objectIn<DiagnosticsEvent>(line)
  const isWhole = [event?.ts, event?.level, event?.kind].every(field => typeof field === 'string')
  return isWhole ? (event as DiagnosticsEvent) : null
}

/** As many of the latest entries as `HOLD_MAX_EVENTS` and `HOLD_MAX_BYTES` allow. */
function newestWithinLimits(entries: Entry[]): Entry[] {
  let bytes = 0
  let first = entries.length
  while (first > 0 && entries.length - first < HOLD_MAX_EVENTS) {
    bytes += Buffer.byteLength(entries[first - 1]?.line ?? '')
    if (bytes > HOLD_MAX_BYTES) break
    first--
  }
  return entries.slice(first)
}

/** The event's texts to search in. What stands between them is in no search, so nothing is found across two of them. */
const textOf = ({ message, url, bin, args }: DiagnosticsEvent) =>
  [message, url, bin, args?.join(' ')].filter(Boolean).join('\n\0')

function pageOf(entries: Entry[], query: DiagnosticsQuery): DiagnosticsPage {
  const matching = matchingEntries(entries, query)
  const cursor = /^\d+$/.test(query.cursor ?? '') ? Number(query.cursor) : Number.POSITIVE_INFINITY
  const beforeCursor = matching.filter(entry => entry.seq < cursor)
  const limit = Math.min(Math.max(Math.floor(query.limit || READ_LIMIT), 1), READ_LIMIT_MAX)
  const page = beforeCursor.slice(-limit)
  return {
    entries: page.map(({ event }) => structuredClone(event)),
    nextCursor: beforeCursor.length > page.length ? String(page[0]?.seq) : null,
    oldest: entries[0]?.event.ts ?? null,
    total: matching.length,
  }
}

function matchingEntries(entries: Entry[], query: DiagnosticsQuery): Entry[] {
  const since = Date.parse(query.since ?? '')
  const lowestRank = LEVEL_RANK[query.level ?? ''] ?? 0
  const search = query.search?.trim().toLowerCase()
  const matchesSearch = (text: string) => !search || text.toLowerCase().includes(search)

  const matching = entries.filter(({ event }) => {
    if (Date.parse(event.ts) < since || (query.kind && event.kind !== query.kind)) return false
    if ((LEVEL_RANK[event.level] ?? 0) < lowestRank) return false
    return matchesSearch(textOf(event))
  })
  if (!search || !query.searchable) return matching

  // Whoever doesn't see a part of a text must not find it by searching, either.
  const searchableTexts = query.searchable(matching.map(({ event }) => textOf(event)))
  return matching.filter((_, index) => matchesSearch(searchableTexts[index] ?? ''))
}

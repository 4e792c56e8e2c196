// The form of the lines in a run's log: "plovin:event {…}". A stage writes there what has happened, and reads it again
// after a restart.

import type { TrackerLine } from '../../../common/agent-lines'
import { objectIn } from '../../../common/json'
import { exact, redact, withoutSecrets } from '../../core/process'
import type { RunLogChunk } from '../../session/records'
import { type Authored, newestRun } from './record'
import { parseJson } from './text'

const PREFIX = 'plovin:'

/** A line as it is read from the log. */
export interface LogLine {
  /** The line's time, which no other line has. */
  id: string
  /** The number of the run. */
  run: number
  /** Its place in the run's log, from 1. Null: this computer has written it, and it is on its way there. */
  seq: number | null
  at: string
  /** "user", "assistant", "tool" or "event". A stage passes over other kinds. */
  kind: string
  /** The text, or the JSON of an event. */
  body: string
}

/** The body of a line of the kind "event". Any member can write into the log, so its fields have to be checked. */
export interface LogEvent {
  type: string
  [field: string]: unknown
}

/** So many lines of a terminal are put into one line of the log. */
const TERMINAL_LINES = 100

interface TerminalLine {
  text: string
}

const chunk = (stream: RunLogChunk['stream'], kind: string, body: string): RunLogChunk => ({
  stream,
  text: `${PREFIX}${kind} ${body}`,
  ts: stamp(),
})

/** Makes lines for the log. Secrets are hidden in all of them. */
export const line = {
  user: (text: string) => chunk('system', 'user', redact(text)),
  assistant: (text: string) => chunk('stdout', 'assistant', redact(text)),
  tool: (text: string) => chunk('stdout', 'tool', redact(text)),
  /**
   * Something that the stage reads again. Values in which nothing may be hidden, as names of files, are marked with
   * `asItIs`.
   */
  event: <Event extends Pick<LogEvent, 'type'>>(event: Event) =>
    chunk('system', 'event', JSON.stringify(event, withoutSecrets)),
  /** What a program's terminal shows. By the key, the lines of one terminal can be read alone. */
  terminal(key: string, lines: readonly TerminalLine[]): RunLogChunk[] {
    const chunks: RunLogChunk[] = []
    for (let start = 0; start < lines.length; start += TERMINAL_LINES) {
      const text = JSON.stringify(lines.slice(start, start + TERMINAL_LINES), withoutSecrets)
      chunks.push({ ...chunk('stdout', 'term', text), toolInvocationId: key })
    }
    return chunks
  },
}

/** Marks all texts of a value, so that none of them is taken for a secret when it is written to the log. */
export const asItIs = (value: unknown): unknown => {
  if (typeof value === 'string') return exact(value)
  if (Array.isArray(value)) return value.map(asItIs)
  if (value && typeof value === 'object') {
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, asItIs(part)]))
  }
  return value
}

/** Marks as `asItIs` only the fields of these names, however deep they stand. */
export function partsAsTheyAre<T>(value: T, names: readonly string[]): T {
  if (Array.isArray(value)) return value.map(part => partsAsTheyAre(part, names)) as T
  if (!value || typeof value !== 'object') return value
  const fields = Object.entries(value).map(([name, part]) => [
    name,
    names.includes(name) ? asItIs(part) : partsAsTheyAre(part, names),
  ])
  return Object.fromEntries(fields)
}

/** Reads what `line.terminal` has written. */
export function terminalIn<Line extends TerminalLine = TrackerLine>(text: string): Line[] {
  const logLine = parseLine(text, '')
  const lines = logLine?.kind === 'term' ? parseJson(logLine.body) : null
  return Array.isArray(lines) ? lines.filter(item => typeof item?.text === 'string') : []
}

/** The last time that was given out, in microseconds. */
let lastStampUs = 0

/** The present time to the microsecond. No two lines get the same one, so a line that arrives twice is known by it. */
export function stamp(): string {
  lastStampUs = Math.max(lastStampUs + 1, 1000 * Date.now() + Math.floor(1000 * Math.random()))
  const microseconds = String(lastStampUs % 1000).padStart(3, '0')
  return new Date(Math.floor(lastStampUs / 1000)).toISOString().replace('Z', `${microseconds}Z`)
}

/**
 * Null: another program has written the line. Whoever only wants to know what the line says needs neither
 * `run`, the number of its run, nor its place there.
 */
export function parseLine(
  text: string,
  at: string,
  { run = 0, seq = null }: Partial<Pick<LogLine, 'run' | 'seq'>> = {},
): LogLine | null {
  if (!text.startsWith(PREFIX)) return null
  const space = text.indexOf(' ', PREFIX.length)
  const end = space < 0 ? text.length : space
  return {
    id: at,
    run,
    seq,
    at,
    kind: text.slice(PREFIX.length, end),
    body: text.slice(end + 1),
  }
}

/** Null: the line is of another kind, or its JSON is broken. */
export function eventOf({ kind, body }: LogLine): LogEvent | null {
  if (kind !== 'event') return null
  const event = objectIn(body)
  return typeof event?.type === 'string' ? (event as LogEvent) : null
}

/** What the user and the agent have said and isn't in the log yet, as lines of it. */
export const unwritten = (record: Authored): LogLine[] =>
  [...(record.step?.lines ?? []), ...record.live].flatMap(
    ({ text, ts }) => parseLine(text, ts, { run: newestRun(record)?.number ?? 1 }) ?? [],
  )

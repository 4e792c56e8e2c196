// The log of a run is where a stage keeps what happened in it. Lines that were just written and lines that are read
// again take the same road into the record, so that a restart changes nothing.

import type { TrackerLine } from '../../../common/agent-lines'
import { objectIn } from '../../../common/json'
import { exact, redact, withoutSecrets } from '../../core/process'
import type { RunLogChunk } from '../../session/records'
import { type Authored, newestRun } from './record'
import { parseJson } from './text'

const PREFIX = 'plovin:'

export interface LogLine {
  id: string
  run: number
  at: string
  /** "user", "assistant", "tool" or "event"; others are not for the drivers. */
  kind: string
  body: string
}

/** What stands in a line of the kind "event". It comes from a log that an older version may have written. */
export interface LogEvent {
  type: string
  [field: string]: unknown
}

/** So many lines of a terminal go into one line of the log. */
const LINES_TOGETHER = 100

interface TerminalLine {
  text: string
}

const chunk = (stream: RunLogChunk['stream'], kind: string, body: string): RunLogChunk => ({
  stream,
  text: `${PREFIX}${kind} ${body}`,
  ts: stamp(),
})

export const line = {
  user: (text: string) => chunk('system', 'user', redact(text)),
  assistant: (text: string) => chunk('stdout', 'assistant', redact(text)),
  tool: (text: string) => chunk('stdout', 'tool', redact(text)),
  /** Names that the drivers read on are marked with `exact`. */
  event: <Event extends Pick<LogEvent, 'type'>>(event: Event) =>
    chunk('system', 'event', JSON.stringify(event, withoutSecrets)),
  /** What a program's terminal shows. The key finds it again. */
  terminal: (key: string, lines: readonly TerminalLine[]): RunLogChunk[] =>
    Array.from({ length: Math.ceil(lines.length / LINES_TOGETHER) }, (_, at) => {
      const together = lines.slice(at * LINES_TOGETHER, (at + 1) * LINES_TOGETHER)
      const text = JSON.stringify(together, withoutSecrets)
      return { ...chunk('stdout', 'term', text), toolInvocationId: key }
    }),
}

/** For what is read on from an event: no name or value in it is taken for a secret. */
export const asItIs = (value: unknown): unknown => {
  if (typeof value === 'string') return exact(value)
  if (Array.isArray(value)) return value.map(asItIs)
  if (value && typeof value === 'object') {
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, asItIs(part)]))
  }
  return value
}

/** The same for the fields of these names alone, wherever they stand. */
export function partsAsTheyAre<T>(value: T, names: readonly string[]): T {
  if (Array.isArray(value)) return value.map(part => partsAsTheyAre(part, names)) as T
  if (!value || typeof value !== 'object') return value
  const fields = Object.entries(value).map(([name, part]) => [
    name,
    names.includes(name) ? asItIs(part) : partsAsTheyAre(part, names),
  ])
  return Object.fromEntries(fields)
}

/** What `line.terminal` has written, as whoever wrote it knows its lines. */
export function terminalIn<Line extends TerminalLine = TrackerLine>(text: string): Line[] {
  const written = parseLine(text, '', 0, '')
  const lines = written?.kind === 'term' ? parseJson(written.body) : null
  return Array.isArray(lines) ? lines.filter(each => typeof each?.text === 'string') : []
}

let last = 0

/** A time that no other line has, to the millionth of a second. By it a line is known that arrives twice. */
export function stamp(): string {
  last = Math.max(last + 1, 1000 * Date.now() + Math.floor(1000 * Math.random()))
  const millionths = String(last % 1000).padStart(3, '0')
  return new Date(Math.floor(last / 1000)).toISOString().replace('Z', `${millionths}Z`)
}

/** Lines of earlier versions share the time of their batch. */
export const isStamp = (at: string): boolean => /\.\d{6}Z$/.test(at)

export function parseLine(text: string, id: string, run: number, at: string): LogLine | null {
  if (!text.startsWith(PREFIX)) return null
  const blank = text.indexOf(' ', PREFIX.length)
  const end = blank < 0 ? text.length : blank
  return {
    id: isStamp(at) ? at : id,
    run,
    at,
    kind: text.slice(PREFIX.length, end),
    body: text.slice(end + 1),
  }
}

export function eventOf({ kind, body }: LogLine): LogEvent | null {
  if (kind !== 'event') return null
  const event = objectIn(body)
  return typeof event?.type === 'string' ? (event as LogEvent) : null
}

/** What was said and isn't in the log yet, as it will look there. */
export const unwritten = (record: Authored): LogLine[] =>
  [...(record.step?.lines ?? []), ...record.live].flatMap(
    ({ text, ts }, index) => parseLine(text, `live-${index + 1}`, newestRun(record)?.number ?? 1, ts) ?? [],
  )

// The log of a run is where a stage keeps what happened in it. Lines that were just written and lines that are read
// again take the same road into the record, so that a restart changes nothing.

import { redact, withoutSecrets } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { appendRunLogs, getAllRunLogs } from '../../session'
import type { Run, RunLogChunk } from '../../session/records'
import { type Authored, newestRun, type StageRecord } from './stage-record'

const PREFIX = 'plovin:'

export interface LogLine {
  id: string
  run: number
  at: string
  /** "user", "assistant", "tool" or "event"; others are not for the drivers. */
  kind: string
  body: string
}

/** What a line means for the record: no input or output. */
export type Fold<R> = (r: R, line: LogLine) => void

/** What stands in a line of the kind "event". It comes from a log that an older version may have written. */
export interface LogEvent {
  type: string
  [field: string]: unknown
}

const chunk = (stream: RunLogChunk['stream'], kind: string, body: string): RunLogChunk => ({
  stream,
  text: `${PREFIX}${kind} ${body}`,
  ts: new Date().toISOString(),
})

export const line = {
  user: (text: string) => chunk('system', 'user', redact(text)),
  assistant: (text: string) => chunk('stdout', 'assistant', redact(text)),
  tool: (text: string) => chunk('stdout', 'tool', redact(text)),
  /** Names that the drivers read on are marked with `exact`. */
  event: (event: LogEvent) => chunk('system', 'event', JSON.stringify(event, withoutSecrets)),
}

export function parseLine(text: string, id: string, run: number, at: string): LogLine | null {
  if (!text.startsWith(PREFIX)) return null
  const blank = text.indexOf(' ', PREFIX.length)
  const end = blank < 0 ? text.length : blank
  return { id, run, at, kind: text.slice(PREFIX.length, end), body: text.slice(end + 1) }
}

export function eventOf({ kind, body }: LogLine): LogEvent | null {
  if (kind !== 'event') return null
  try {
    const event = JSON.parse(body)
    return typeof event?.type === 'string' ? event : null
  } catch {
    return null
  }
}

let written = 0

/** Everything in one request and with one time. Throws when the service doesn't take it. */
export async function log<R extends StageRecord>(
  r: R,
  run: Run,
  chunks: readonly RunLogChunk[],
  fold: Fold<R>,
): Promise<void> {
  if (!chunks.length) return
  const at = new Date().toISOString()
  const saved = await appendRunLogs(
    run.id,
    chunks.map(chunk => ({ ...chunk, ts: at })),
  )
  if (!saved.ok) throw new Error(saved.error.message)
  for (const { text } of chunks) {
    const line = parseLine(text, `local-${++written}`, run.number, at)
    if (line) fold(r, line)
  }
}

/** Reads the logs of all runs into the record, and gives the drivers' own lines of the newest. */
export async function replay<R extends StageRecord>(r: R, fold: Fold<R>): Promise<Result<string[]>> {
  const logs = await Promise.all(r.runs.map(run => getAllRunLogs(run.id)))
  let newest: string[] = []
  for (const [index, read] of logs.entries()) {
    if (!read.ok) return read
    const run = r.runs[index]!.number
    newest = []
    for (const { seq, ts, text } of read.data) {
      const line = parseLine(text, `${run}-${seq}`, run, ts)
      if (!line || line.kind === 'git') continue
      newest.push(text)
      fold(r, line)
    }
  }
  return ok(newest)
}

/** What was said and isn't in the log yet, as it will look there. */
export const unwritten = (r: Authored): LogLine[] =>
  [...(r.step?.lines ?? []), ...r.live].flatMap(
    ({ text, ts }, index) => parseLine(text, `live-${index + 1}`, newestRun(r)?.number ?? 1, ts) ?? [],
  )

// Reads a run's log for another program. It only has what was said and done, without the events that only the stages understand, and
// is short enough for clients that refuse long answers.

import { ok, type Result } from '../../core/result'
import { getRunLogs } from '../../session'
import type { RunLogLine } from '../../session/records'
import { eventOf, parseLine, terminalIn } from '../../stages/common/log'

const MOST_CHARACTERS = 30_000

interface LogLine {
  at: string
  /** "user", "assistant", "tool", "error", or the stream to which a program has written: "stdout". */
  by: string
  text: string
}

export async function readRunLog(runId: string): Promise<Result<{ lines: LogLine[]; truncated: boolean }>> {
  const log = await getRunLogs(runId)
  if (!log.ok) return log
  const all = log.data.lines.flatMap(line => lineForAssistant(line) ?? [])
  const lines = newestThatFit(all)
  return ok({ lines, truncated: log.data.truncated || lines.length < all.length || lines[0] !== all[0] })
}

/** The newest lines, as many as fit into an answer. When the last one alone is too long, its end. */
export function newestThatFit<Line extends { text: string }>(all: readonly Line[]): Line[] {
  const lines: Line[] = []
  let remainingCharacters = MOST_CHARACTERS
  for (const line of all.toReversed()) {
    remainingCharacters -= JSON.stringify(line).length
    if (remainingCharacters < 0) break
    lines.unshift(line)
  }
  const last = all.at(-1)
  return lines.length || !last ? lines : [{ ...last, text: `…${last.text.slice(-MOST_CHARACTERS / 2)}` }]
}

function lineForAssistant({ ts: at, text, stream }: RunLogLine): LogLine | null {
  const line = parseLine(text, at)
  if (!line) return text.trim() ? { at, by: stream, text } : null
  if (line.kind === 'term') {
    const terminalLines = terminalIn(text).map(each => each.text)
    return terminalLines.length ? { at, by: 'tool', text: terminalLines.join('\n') } : null
  }
  if (line.kind !== 'event') return { at, by: line.kind, text: line.body }
  const error = eventOf(line)?.error
  return typeof error === 'string' && error ? { at, by: 'error', text: error } : null
}

// A run's log for another program: what was said and done, without what only the stages read in it, and short enough for the
// clients that refuse long answers.

import { ok, type Result } from '../../core/result'
import { getRunLogs } from '../../session'
import type { RunLogLine } from '../../session/records'
import { eventOf, parseLine, terminalIn } from '../../stages/common/log'

const MOST_CHARACTERS = 30_000

interface ToldLine {
  at: string
  /** "user", "assistant", "tool", "error", or the stream that a program has written to */
  by: string
  text: string
}

export async function tellRunLog(runId: string): Promise<Result<{ lines: ToldLine[]; truncated: boolean }>> {
  const log = await getRunLogs(runId)
  if (!log.ok) return log
  const all = log.data.lines.flatMap(line => lineForAssistant(line) ?? [])
  const lines = newestOf(all)
  return ok({ lines, truncated: log.data.truncated || lines.length < all.length || lines[0] !== all[0] })
}

/** As many as fit, and the end of the last one where that alone is too long. */
export function newestOf<Line extends { text: string }>(all: readonly Line[]): Line[] {
  const lines: Line[] = []
  let left = MOST_CHARACTERS
  for (const line of all.toReversed()) {
    left -= JSON.stringify(line).length
    if (left < 0) break
    lines.unshift(line)
  }
  const last = all.at(-1)
  return lines.length || !last ? lines : [{ ...last, text: `…${last.text.slice(-MOST_CHARACTERS / 2)}` }]
}

function lineForAssistant({ ts: at, text, stream }: RunLogLine): ToldLine | null {
  const line = parseLine(text, '', 0, at)
  if (!line) return text.trim() ? { at, by: stream, text } : null
  if (line.kind === 'term') {
    const shown = terminalIn(text).map(each => each.text)
    return shown.length ? { at, by: 'tool', text: shown.join('\n') } : null
  }
  if (line.kind !== 'event') return { at, by: line.kind, text: line.body }
  const error = eventOf(line)?.error
  return typeof error === 'string' && error ? { at, by: 'error', text: error } : null
}

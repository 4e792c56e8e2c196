// Turns the log of a design stage into the lines that its screen shows: the agent's words and tool calls, and what came of them.

import { kb } from '../../../common/amounts'
import { firstLine, shortened } from '../../core/process'
import { agentViewOf, foldAgent, noAgent, runShown, type WithAgent } from '../common/agent-story'
import { eventOf, type LogEvent, type LogLine, unwritten } from '../common/log'
import { isBusy, newestRun } from '../common/record'
import type { StoryLine } from './records'

const MOST_LINES = 200
/** In characters, like the longest feedback. */
const LONGEST_LINE = 200
const LONGEST_FEEDBACK = 160

export interface WithStory extends WithAgent {
  story: (StoryLine & { run: number })[]
}

export const noStory = (): Pick<WithStory, 'story' | 'model' | 'costs'> => ({ ...noAgent(), story: [] })

type Line = Omit<StoryLine, 'at'>

export const info = (text: string): Line => ({ text, tone: 'info' })

/** No line when the user has given no feedback. */
export const feedbackLine = (feedback: string | null): Line[] =>
  feedback ? [info(`feedback: “${shortened(firstLine(feedback), LONGEST_FEEDBACK)}”`)] : []

/** Words the events that only this stage has. */
export type LinesOf = (event: LogEvent) => Line[]

export function foldStory(record: WithStory, line: LogLine, event: LogEvent | null, linesOf: LinesOf): void {
  for (const storyLine of storyLinesIn(line, event, linesOf)) {
    record.story.push({ run: line.run, at: line.at, ...storyLine })
  }
  // Only the newest run is shown, and only its end.
  if (record.story.length > 2 * MOST_LINES) record.story = record.story.slice(-MOST_LINES)
  foldAgent(record, line, event)
}

function storyLinesIn({ kind, body }: LogLine, event: LogEvent | null, linesOf: LinesOf): Line[] {
  if (event) return SHARED_LINES[event.type]?.(event) ?? linesOf(event)
  if (kind !== 'assistant' && kind !== 'tool') return []
  const text = shortened(firstLine(body), LONGEST_LINE)
  return text ? [{ text, tone: text.startsWith('$ ') ? 'command' : 'info' }] : []
}

/** Words the events that both design stages have. */
const SHARED_LINES: Record<string, (event: LogEvent) => Line[]> = {
  checkout: ({ how, path }) => (how === 'cloned' ? [info(`cloned into ${path}`)] : []),
  artifact: ({ file, version, bytes }) => [info(`${file} v${version} saved (${kb(Number(bytes) || 0)})`)],
  turn: ({ error, code }) => (error && code !== 'canceled' ? [{ text: `✗ ${error}`, tone: 'error' }] : []),
  finished: ({ durationMs }) => [
    { text: `✓ done in ${durationOf(Number(durationMs) || 0)}`, tone: 'success' },
  ],
}

/** The fields that both design stages have in their views. */
export const storyOf = (record: WithStory, linesOf: LinesOf) => ({
  ...agentViewOf(record),
  log: logOf(record, linesOf),
})

/** The lines of the run that is shown, also those of the agent's turn that aren't in the run's log yet. */
function logOf(record: WithStory, linesOf: LinesOf): StoryLine[] {
  const run = runShown(record)
  const linesInLog = record.story.filter(line => line.run === run).map(({ run: _, ...line }) => line)
  const newLines = unwritten(record).flatMap(line =>
    storyLinesIn(line, eventOf(line), linesOf).map(storyLine => ({ at: line.at, ...storyLine })),
  )
  const lines = [...linesInLog, ...newLines]

  // A failure may have no line in the log, as when the work couldn't even begin.
  const { error } = record
  const failure = error && !isBusy(record) && error.code !== 'canceled' ? `✗ ${error.message}` : null
  const lastLine = lines.at(-1)
  if (failure && lastLine?.text !== failure) {
    lines.push({ at: newestRun(record)?.finishedAt ?? lastLine?.at ?? '', text: failure, tone: 'error' })
  }
  return lines.slice(-MOST_LINES)
}

const durationOf = (ms: number): string => {
  const seconds = Math.round(ms / 1000)
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

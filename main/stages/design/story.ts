// What the log of a design stage tells people: its agent's words and tools, and what became of them, line by line.

import { kb } from '../../../common/amounts'
import { firstLine, shortened } from '../../core/process'
import { failureInWords } from '../../pipeline'
import { agentOf, foldAgent, noAgent, runShown, type WithAgent } from '../common/agent-story'
import { eventOf, type LogEvent, type LogLine, unwritten } from '../common/log'
import { isBusy, newestRun } from '../common/record'
import type { StoryLine } from './records'

const MOST_LINES = 200
const LONGEST_LINE = 200

export interface WithStory extends WithAgent {
  story: (StoryLine & { run: number })[]
}

export const noStory = (): Pick<WithStory, 'story' | 'model' | 'costs'> => ({ ...noAgent(), story: [] })

type Line = Omit<StoryLine, 'at'>

export const info = (text: string): Line => ({ text, tone: 'info' })

const LONGEST_FEEDBACK = 160

/** None when the user has given no feedback. */
export const feedbackLine = (feedback: string | null): Line[] =>
  feedback ? [info(`feedback: “${shortened(firstLine(feedback), LONGEST_FEEDBACK)}”`)] : []

/** What the stage's own events mean for people. */
export type LinesOf = (event: LogEvent) => Line[]

export function foldStory(record: WithStory, line: LogLine, event: LogEvent | null, linesOf: LinesOf): void {
  for (const told of linesIn(line, event, linesOf)) record.story.push({ run: line.run, at: line.at, ...told })
  // Only the newest run is shown, and only its end.
  if (record.story.length > 2 * MOST_LINES) record.story = record.story.slice(-MOST_LINES)
  foldAgent(record, line, event)
}

function linesIn({ kind, body }: LogLine, event: LogEvent | null, linesOf: LinesOf): Line[] {
  if (event) return SHARED[event.type]?.(event) ?? linesOf(event)
  if (kind !== 'assistant' && kind !== 'tool') return []
  const text = shortened(firstLine(body), LONGEST_LINE)
  return text ? [{ text, tone: text.startsWith('$ ') ? 'command' : 'info' }] : []
}

const SHARED: Record<string, (event: LogEvent) => Line[]> = {
  checkout: ({ how, path }) => (how === 'cloned' ? [info(`cloned into ${path}`)] : []),
  artifact: ({ file, version, bytes }) => [info(`${file} v${version} saved (${kb(Number(bytes) || 0)})`)],
  // Turns from before they had codes are known by their words.
  turn: ({ error, code = failureInWords(String(error)).code }) =>
    error && code !== 'canceled' ? [{ text: `✗ ${error}`, tone: 'error' }] : [],
  finished: ({ durationMs }) => [
    { text: `✓ done in ${durationOf(Number(durationMs) || 0)}`, tone: 'success' },
  ],
}

/** The part that all design stages have in their views. */
export const storyOf = (record: WithStory, linesOf: LinesOf) => ({
  ...agentOf(record),
  log: logOf(record, linesOf),
})

/** What the agent has just said isn't in the run's log yet. */
function logOf(record: WithStory, linesOf: LinesOf): StoryLine[] {
  const run = runShown(record)
  const written = record.story.filter(line => line.run === run).map(({ run: _, ...line }) => line)
  const said = unwritten(record).flatMap(line =>
    linesIn(line, eventOf(line), linesOf).map(told => ({ at: line.at, ...told })),
  )
  const lines = [...written, ...said]
  const failure =
    record.error && !isBusy(record) && record.error.code !== 'canceled' ? `✗ ${record.error.message}` : null
  if (failure && lines.at(-1)?.text !== failure) {
    lines.push({ at: newestRun(record)?.finishedAt ?? lines.at(-1)?.at ?? '', text: failure, tone: 'error' })
  }
  return lines.slice(-MOST_LINES)
}

const durationOf = (ms: number): string => {
  const seconds = Math.round(ms / 1000)
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

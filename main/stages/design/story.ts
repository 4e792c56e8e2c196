// What the log of a design stage tells people: its agent's words and tools, and what became of them, line by line.

import { failureOf } from '../common/agent-story'
import { eventOf, type LogEvent, type LogLine, unwritten } from '../common/log'
import { type Authored, isBusy, newestRun } from '../common/record'
import { STOPPED } from '../common/work'
import type { StoryLine } from './records'

const MOST_LINES = 200

export interface WithStory extends Authored {
  story: (StoryLine & { run: number })[]
  /** Of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, by the number of the run. */
  costs: Record<number, number>
}

export const untold = (): Pick<WithStory, 'story' | 'model' | 'costs'> => ({
  story: [],
  model: null,
  costs: {},
})

type Line = Omit<StoryLine, 'at'>

/** What the stage's own events mean for people. */
export type LinesOf = (event: LogEvent) => Line[]

export function foldStory(r: WithStory, line: LogLine, event: LogEvent | null, linesOf: LinesOf): void {
  for (const told of linesIn(line, event, linesOf)) r.story.push({ run: line.run, at: line.at, ...told })
  // Only the newest run is shown, and only its end.
  if (r.story.length > 2 * MOST_LINES) r.story = r.story.slice(-MOST_LINES)
  if (event?.type === 'session') r.model = typeof event.model === 'string' ? event.model : null
  if (event?.type === 'turn') r.costs[line.run] = (r.costs[line.run] ?? 0) + (Number(event.costUsd) || 0)
}

function linesIn({ kind, body }: LogLine, event: LogEvent | null, linesOf: LinesOf): Line[] {
  if (event) return SHARED[event.type]?.(event) ?? linesOf(event)
  if (kind !== 'assistant' && kind !== 'tool') return []
  const text = firstLine(body)
  return text ? [{ text, tone: text.startsWith('$ ') ? 'command' : 'info' }] : []
}

const SHARED: Record<string, (event: LogEvent) => Line[]> = {
  checkout: ({ how, path }) => (how === 'cloned' ? [{ text: `cloned into ${path}`, tone: 'info' }] : []),
  artifact: ({ file, version, bytes }) => [
    { text: `${file} v${version} saved (${sizeOf(Number(bytes) || 0)})`, tone: 'info' },
  ],
  turn: ({ error }) => (error && error !== STOPPED ? [{ text: `✗ ${error}`, tone: 'error' }] : []),
  finished: ({ durationMs }) => [
    { text: `✓ done in ${durationOf(Number(durationMs) || 0)}`, tone: 'success' },
  ],
}

/** Of every design stage's view. */
export const storyOf = (r: WithStory, linesOf: LinesOf) => ({
  projectName: r.project.name,
  runs: r.runs.toReversed(),
  log: logOf(r, linesOf),
  model: r.model,
  costUsd: r.costs[newestRun(r)?.number ?? 0] ?? 0,
  checkout: r.checkout?.display ?? null,
  repository: r.project.facts.repository,
  ...failureOf(r),
  missingRepository: r.missingRepository,
})

/** Of the run at work, else of the newest; what the agent has just said isn't in its log yet. */
function logOf(r: WithStory, linesOf: LinesOf): StoryLine[] {
  const run = r.working ? r.step?.run : newestRun(r)?.number
  const written = r.story.filter(line => line.run === run).map(({ run: _, ...line }) => line)
  const said = unwritten(r).flatMap(line =>
    linesIn(line, eventOf(line), linesOf).map(told => ({ at: line.at, ...told })),
  )
  const lines = [...written, ...said]
  const failure = r.error && !isBusy(r) && r.error !== STOPPED ? `✗ ${r.error}` : null
  if (failure && lines.at(-1)?.text !== failure)
    lines.push({ at: newestRun(r)?.finishedAt ?? lines.at(-1)?.at ?? '', text: failure, tone: 'error' })
  return lines.slice(-MOST_LINES)
}

/** The first line with something in it. */
export function firstLine(text: string, longest = 200): string {
  const line =
    text
      .split('\n')
      .find(each => each.trim())
      ?.trim() ?? ''
  return line.length > longest ? `${line.slice(0, longest - 1)}…` : line
}

/** "1.5 KB" */
export const sizeOf = (bytes: number): string =>
  bytes < 1024 ? `${bytes} B` : `${Number((bytes / 1024).toFixed(1))} KB`

const durationOf = (ms: number): string => {
  const seconds = Math.round(ms / 1000)
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

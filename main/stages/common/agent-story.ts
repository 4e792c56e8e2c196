// What the log of a stage tells of its agent: what it said and did, what that has cost, and why it failed. For stages
// that show it while they make their documents.

import { type FailureKind, failureKind, isStageDone } from '../../pipeline'
import { eventOf, type LogEvent, type LogLine, unwritten } from './log'
import { type Authored, isBusy, newestRun, type StageRecord } from './record'
import { interruptionOf, isInterruption } from './runs'

export interface WithAgent extends Authored {
  activity: { run: number; text: string }[]
  /** Of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, by the number of the run. */
  costs: Record<number, number>
}

export const noStory = (): Pick<WithAgent, 'activity' | 'model' | 'costs'> => ({
  activity: [],
  model: null,
  costs: {},
})

export function foldStory(r: WithAgent, line: LogLine, event: LogEvent | null): void {
  const text = activityOf(line, event)
  if (text !== null) r.activity.push({ run: line.run, text })
  if (event?.type === 'session') r.model = typeof event.model === 'string' ? event.model : null
  if (event?.type === 'turn') r.costs[line.run] = (r.costs[line.run] ?? 0) + (Number(event.costUsd) || 0)
}

const activityOf = ({ kind, body }: LogLine, event: LogEvent | null): string | null => {
  if (kind === 'assistant' || kind === 'tool') return body
  return event?.type === 'turn' && event.error ? String(event.error) : null
}

/** Of every stage's view that has an agent like this. */
export const storyOf = (r: WithAgent) => ({
  projectName: r.project.name,
  runs: r.runs.toReversed(),
  activity: activityShown(r),
  model: r.model,
  costUsd: r.costs[newestRun(r)?.number ?? 0] ?? 0,
  checkout: r.checkout?.display ?? null,
  repository: r.project.facts.repository,
  ...failureOf(r),
  missingRepository: r.missingRepository,
})

/** Of the run at work, else of the newest. */
function activityShown(r: WithAgent): string[] {
  const run = r.working ? r.step?.run : newestRun(r)?.number
  const said = unwritten(r).flatMap(line => activityOf(line, eventOf(line)) ?? [])
  return [...r.activity.filter(line => line.run === run).map(({ text }) => text), ...said]
}

export function failureOf(r: StageRecord): {
  error: string | null
  failure: FailureKind | 'interrupted' | null
} {
  const isOver = isBusy(r) || isStageDone(r.stage)
  const error = r.error ?? (isOver ? null : interruptionOf(r.runs))
  const failure = error && (isInterruption(error) ? 'interrupted' : failureKind(error))
  return { error, failure: failure || null }
}

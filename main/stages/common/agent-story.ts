// What the log of a stage tells of its agent: what it said and did, what that has cost, and why it failed. For stages
// that show it while they make their documents.

import type { FailureKind } from '../../../common/runs'
import { type WayOn, wayOf } from '../../core/result'
import { isStageDone, kindOf } from '../../pipeline'
import { eventOf, type LogEvent, type LogLine, unwritten } from './log'
import { type Authored, isBusy, newestRun, type StageRecord } from './record'
import { INTERRUPTED, interruptionOf } from './runs'

export interface WithAgent extends Authored {
  /** The model of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, by the number of the run. */
  costs: Record<number, number>
}

export const noAgent = (): Pick<WithAgent, 'model' | 'costs'> => ({ model: null, costs: {} })

export function foldAgent(r: WithAgent, line: LogLine, event: LogEvent | null): void {
  if (event?.type === 'session') r.model = typeof event.model === 'string' ? event.model : null
  if (event?.type === 'turn') r.costs[line.run] = (r.costs[line.run] ?? 0) + (Number(event.costUsd) || 0)
}

/** The part that all stages with an agent like this have in their views. */
export const agentOf = (r: WithAgent) => ({
  projectName: r.project.name,
  runs: r.runs.toReversed(),
  model: r.model,
  costUsd: r.costs[newestRun(r)?.number ?? 0] ?? 0,
  checkout: r.checkout?.display ?? null,
  repository: r.project.facts.repository,
  ...failureOf(r),
  missingRepository: r.missingRepository,
})

/** The run that is shown: the one at work, else the newest. */
export const runShown = (r: WithAgent): number | null | undefined =>
  r.working ? r.step?.run : newestRun(r)?.number

export function failureOf(r: StageRecord): {
  error: string | null
  failure: FailureKind | 'interrupted' | null
  way: WayOn | null
} {
  const isOver = isBusy(r) || isStageDone(r.stage)
  const failure = r.error ?? (isOver ? null : interruptionOf(r.runs))
  if (!failure) return { error: null, failure: null, way: null }
  const { code, message } = failure
  return { error: message, failure: code === INTERRUPTED ? code : kindOf(code), way: wayOf(failure) }
}

// ── What it said and did, as it is ───────────────────────────────────────────────────────────────────────────────

export interface WithActivity extends WithAgent {
  activity: { run: number; text: string }[]
}

export const noActivity = (): Pick<WithActivity, 'activity' | 'model' | 'costs'> => ({
  ...noAgent(),
  activity: [],
})

export function foldActivity(r: WithActivity, line: LogLine, event: LogEvent | null): void {
  const text = activityIn(line, event)
  if (text !== null) r.activity.push({ run: line.run, text })
  foldAgent(r, line, event)
}

const activityIn = ({ kind, body }: LogLine, event: LogEvent | null): string | null => {
  if (kind === 'assistant' || kind === 'tool') return body
  return event?.type === 'turn' && event.error ? String(event.error) : null
}

export function activityOf(r: WithActivity): string[] {
  const run = runShown(r)
  const said = unwritten(r).flatMap(line => activityIn(line, eventOf(line)) ?? [])
  return [...r.activity.filter(line => line.run === run).map(({ text }) => text), ...said]
}

// What a stage's log tells of its agent: what the agent said and did, what that has cost, and why it failed. For the stages
// whose agents make documents.

import type { FailureKind } from '../../../common/runs'
import { type Failure, type WayOn, wayOf } from '../../core/result'
import { failureKindOf, isStageDone } from '../../pipeline'
import { eventOf, type LogEvent, type LogLine, unwritten } from './log'
import { type Authored, isBusy, newestRun, type StageRecord } from './record'
import { INTERRUPTED, interruptionOf } from './runs'

export interface WithAgent extends Authored {
  /** The model of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, by the number of the run. */
  costs: Record<number, number>
}

/** The fields before anything is known. */
export const noAgent = (): Pick<WithAgent, 'model' | 'costs'> => ({ model: null, costs: {} })

/** Takes model and cost from a line of the log. */
export function foldAgent(record: WithAgent, line: LogLine, event: LogEvent | null): void {
  if (event?.type === 'session') record.model = typeof event.model === 'string' ? event.model : null
  if (event?.type === 'turn') {
    record.costs[line.run] = (record.costs[line.run] ?? 0) + (Number(event.costUsd) || 0)
  }
}

/** The part of the view that all these stages have in common. */
export const agentViewOf = (record: WithAgent) => ({
  projectName: record.project.name,
  runs: record.runs.toReversed(),
  model: record.model,
  costUsd: record.costs[newestRun(record)?.number ?? 0] ?? 0,
  checkout: record.checkout?.display ?? null,
  repository: record.project.facts.repository,
  ...failureOf(record),
  missingRepository: record.missingRepository,
})

/** The number of the run whose activity is shown: the one at work, else the newest. Null: the work has no run yet. */
export const runShown = (record: WithAgent): number | null | undefined =>
  record.working ? record.step?.run : newestRun(record)?.number

interface ToldFailure {
  error: string | null
  failure: FailureKind | 'interrupted' | null
  way: WayOn | null
}

/** What has gone wrong, for the view. After a restart, the newest run tells whether its work was cut off. */
export function failureOf(record: StageRecord): ToldFailure {
  // An interruption is over once somebody works on the stage again, or has approved it.
  const isPast = isBusy(record) || isStageDone(record.stage)
  return toldFailure(record.error ?? (isPast ? null : interruptionOf(record.runs)))
}

/** A failure as the view has it. */
export function toldFailure(failure: Failure | null): ToldFailure {
  if (!failure) return { error: null, failure: null, way: null }
  const { code, message } = failure
  return { error: message, failure: code === INTERRUPTED ? code : failureKindOf(code), way: wayOf(failure) }
}

// ── For stages that list all that the agent said and did ─────────────────────────────────────────────────────────

export interface WithActivity extends WithAgent {
  /** What the agent said and did, by the number of the run. */
  activity: { run: number; text: string }[]
}

export const noActivity = (): Pick<WithActivity, 'activity' | 'model' | 'costs'> => ({
  ...noAgent(),
  activity: [],
})

export function foldActivity(record: WithActivity, line: LogLine, event: LogEvent | null): void {
  const text = activityIn(line, event)
  if (text !== null) record.activity.push({ run: line.run, text })
  foldAgent(record, line, event)
}

/** The text of a line that belongs to the activity. Null: it doesn't. */
const activityIn = ({ kind, body }: LogLine, event: LogEvent | null): string | null => {
  if (kind === 'assistant' || kind === 'tool') return body
  return event?.type === 'turn' && event.error ? String(event.error) : null
}

/** The activity of the run that is shown, with what isn't in the log yet. */
export function activityOf(record: WithActivity): string[] {
  const run = runShown(record)
  const logged = record.activity.filter(line => line.run === run).map(({ text }) => text)
  const notLogged = unwritten(record).flatMap(line => activityIn(line, eventOf(line)) ?? [])
  return [...logged, ...notLogged]
}

// The figures of a project, from what was recorded. What agents did is counted by turns; one that a person stopped is
// neither a success nor a failure, but its tokens are paid for all the same.

import type { Selectable } from 'kysely'
import type { AgentFigures, AgentMetrics, Kpi } from '../../../main/pipeline/records'
import type { TeamTables } from '../tables'
import type { Span, Window } from './window'

type Turn = Omit<Selectable<TeamTables['agent_turns']>, 'serial' | 'project_id'>
type Intervention = Selectable<TeamTables['interventions']>
interface FinishedRun {
  id: string
  stage_number: number
  status: 'done' | 'failed'
  finished_at: string
}

/** What was recorded in the window and the one before it. */
export interface Recorded {
  turns: Turn[]
  interventions: Intervention[]
  runs: FinishedRun[]
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)
const mean = (values: number[]) => (values.length ? sum(values) / values.length : null)
const within = (at: string, { from, to }: Span) => at >= from && at < to
const succeeded = (turns: Turn[]) => turns.filter(turn => turn.status === 'succeeded')
const ended = (turns: Turn[]) => turns.filter(turn => turn.status !== 'canceled')

const successRate = (turns: Turn[]) =>
  ended(turns).length ? succeeded(turns).length / ended(turns).length : null
const averageDuration = (turns: Turn[]) => mean(succeeded(turns).map(turn => turn.duration_ms))
const tokens = (turns: Turn[]) => sum(turns.map(turn => turn.tokens))

/** Models without a known price don't count as free: with none that has one, the cost isn't known. */
function cost(turns: Turn[]): number | null {
  const known = turns.flatMap(turn => turn.cost_usd ?? [])
  return turns.length && !known.length ? null : sum(known)
}

function tasksCompleted(turns: Turn[]): number {
  const done = succeeded(turns)
  const named = new Set(done.flatMap(turn => turn.task_id ?? []))
  return named.size + done.filter(turn => turn.task_id === null).length
}

/** All that has to do with one agent; a person's help counts when it was for a run that the agent worked on. */
export function ofAgent(recorded: Recorded, agent: string | null): Recorded {
  if (agent === null) return recorded
  const turns = recorded.turns.filter(turn => turn.agent === agent)
  const runs = new Set(turns.map(turn => turn.run_id))
  return {
    turns,
    interventions: recorded.interventions.filter(each => each.run_id !== null && runs.has(each.run_id)),
    runs: recorded.runs.filter(run => runs.has(run.id)),
  }
}

export function inSpan(recorded: Recorded, span: Span): Recorded {
  return {
    turns: recorded.turns.filter(turn => within(turn.finished_at, span)),
    interventions: recorded.interventions.filter(each => within(each.at, span)),
    runs: recorded.runs.filter(run => within(run.finished_at, span)),
  }
}

export function kpisOf(recorded: Recorded, window: Window): AgentMetrics['kpis'] {
  const now = inSpan(recorded, window)
  const before = inSpan(recorded, window.previous)
  const kpi = (figure: (recorded: Recorded) => number | null): Kpi => ({
    value: figure(now),
    previous: figure(before),
  })
  return {
    tasksCompleted: kpi(({ turns }) => tasksCompleted(turns)),
    successRate: kpi(({ turns }) => successRate(turns)),
    avgTaskDurationMs: kpi(({ turns }) => averageDuration(turns)),
    tokens: kpi(({ turns }) => tokens(turns)),
    costUsd: kpi(({ turns }) => cost(turns)),
    humanInterventions: kpi(({ interventions }) => interventions.length),
  }
}

export function runsOf({ turns }: Recorded, window: Window): AgentMetrics['runs'] {
  const counted = ended(turns)
  const buckets = window.buckets.map(span => {
    const here = counted.filter(turn => within(turn.finished_at, span))
    const good = succeeded(here).length
    return { start: span.from, succeeded: good, failed: here.length - good }
  })
  return { total: sum(buckets.map(bucket => bucket.succeeded + bucket.failed)), buckets }
}

const SECOND_TRY: readonly Intervention['kind'][] = ['retry', 'override', 'change_request']

/** A run succeeds at the first attempt when it is done and nobody had to set it right. */
export function stagesOf(
  { runs, interventions }: Recorded,
  stages: readonly { number: number; name: string }[],
): AgentMetrics['stages'] {
  const helped = new Set(
    interventions.filter(each => SECOND_TRY.includes(each.kind)).map(each => each.run_id),
  )
  return stages.map(({ number, name }) => {
    const finished = runs.filter(run => run.stage_number === number)
    const first = finished.filter(run => run.status === 'done' && !helped.has(run.id))
    return {
      stageNumber: number,
      name,
      runs: finished.length,
      firstAttemptRate: finished.length ? first.length / finished.length : null,
    }
  })
}

/** The busiest first. AI teammates have names and roles of their own; a tool's are known to the screens. */
export function agentsOf(
  { turns }: Recorded,
  teammates: readonly { id: string; name: string; role_title: string }[],
): AgentFigures[] {
  return [...new Set(turns.map(turn => turn.agent))]
    .map((agent): AgentFigures => {
      const own = turns.filter(turn => turn.agent === agent)
      const teammate = teammates.find(each => each.id === agent)
      return {
        agent,
        name: teammate?.name ?? null,
        role: teammate?.role_title ?? null,
        stages: [...new Set(own.map(turn => turn.stage_number))]
          .filter(number => number > 0)
          .sort((a, b) => a - b),
        model: own.findLast(turn => turn.model !== null)?.model ?? null,
        runs: ended(own).length,
        successRate: successRate(own),
        avgDurationMs: averageDuration(own),
        tokens: tokens(own),
        costUsd: cost(own),
      }
    })
    .sort((a, b) => b.runs - a.runs)
}

// Computes a project's figures from what was recorded of its agents and people. Agents' work is counted in turns. A
// turn that a person stopped is neither a success nor a failure, but its tokens are paid for all the same.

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
const isWithin = (time: string, { from, to }: Span) => time >= from && time < to
const succeededTurns = (turns: Turn[]) => turns.filter(turn => turn.status === 'succeeded')
const endedTurns = (turns: Turn[]) => turns.filter(turn => turn.status !== 'canceled')

const successRateOf = (turns: Turn[]) =>
  endedTurns(turns).length ? succeededTurns(turns).length / endedTurns(turns).length : null
const averageDurationOf = (turns: Turn[]) => mean(succeededTurns(turns).map(turn => turn.duration_ms))
const tokensOf = (turns: Turn[]) => sum(turns.map(turn => turn.tokens))

/**
 * Turns of models without a known price are left out. Null when
 * there are only such turns: nobody knows what they cost.
 */
function costOf(turns: Turn[]): number | null {
  const costs = turns.flatMap(turn => turn.cost_usd ?? [])
  return turns.length && !costs.length ? null : sum(costs)
}

/** A task that took several turns counts once, and a turn without a task counts as one. */
function tasksCompleted(turns: Turn[]): number {
  const succeeded = succeededTurns(turns)
  const taskIds = new Set(succeeded.flatMap(turn => turn.task_id ?? []))
  return taskIds.size + succeeded.filter(turn => turn.task_id === null).length
}

/** What was recorded of one agent, and people's help with the runs that it worked on. Null: of all agents. */
export function ofAgent(recorded: Recorded, agent: string | null): Recorded {
  if (agent === null) return recorded
  const turns = recorded.turns.filter(turn => turn.agent === agent)
  const runIds = new Set(turns.map(turn => turn.run_id))
  return {
    turns,
    interventions: recorded.interventions.filter(({ run_id }) => run_id !== null && runIds.has(run_id)),
    runs: recorded.runs.filter(run => runIds.has(run.id)),
  }
}

export function inSpan(recorded: Recorded, span: Span): Recorded {
  return {
    turns: recorded.turns.filter(turn => isWithin(turn.finished_at, span)),
    interventions: recorded.interventions.filter(intervention => isWithin(intervention.at, span)),
    runs: recorded.runs.filter(run => isWithin(run.finished_at, span)),
  }
}

/** The figures on top of the metrics, each with that of the period before. */
export function kpisOf(recorded: Recorded, window: Window): AgentMetrics['kpis'] {
  const current = inSpan(recorded, window)
  const previous = inSpan(recorded, window.previous)
  const kpi = (figure: (recorded: Recorded) => number | null): Kpi => ({
    value: figure(current),
    previous: figure(previous),
  })
  return {
    tasksCompleted: kpi(({ turns }) => tasksCompleted(turns)),
    successRate: kpi(({ turns }) => successRateOf(turns)),
    avgTaskDurationMs: kpi(({ turns }) => averageDurationOf(turns)),
    tokens: kpi(({ turns }) => tokensOf(turns)),
    costUsd: kpi(({ turns }) => costOf(turns)),
    humanInterventions: kpi(({ interventions }) => interventions.length),
  }
}

/** How many turns succeeded and failed in each hour or day. People know turns as agents' runs. */
export function runsOf({ turns }: Recorded, window: Window): AgentMetrics['runs'] {
  const countedTurns = endedTurns(turns)
  const buckets = window.buckets.map(span => {
    const turnsInSpan = countedTurns.filter(turn => isWithin(turn.finished_at, span))
    const succeeded = succeededTurns(turnsInSpan).length
    return { start: span.from, succeeded, failed: turnsInSpan.length - succeeded }
  })
  return { total: sum(buckets.map(bucket => bucket.succeeded + bucket.failed)), buckets }
}

/** What people do when an agent's first attempt wasn't good enough. */
const CORRECTIONS: readonly Intervention['kind'][] = ['retry', 'override', 'change_request']

/** A run succeeds at the first attempt when it is done and nobody had to set it right. */
export function stagesOf(
  { runs, interventions }: Recorded,
  stages: readonly { number: number; name: string }[],
): AgentMetrics['stages'] {
  const correctedRunIds = new Set(
    interventions.filter(({ kind }) => CORRECTIONS.includes(kind)).map(({ run_id }) => run_id),
  )
  return stages.map(({ number, name }) => {
    const stageRuns = runs.filter(run => run.stage_number === number)
    const firstAttempts = stageRuns.filter(run => run.status === 'done' && !correctedRunIds.has(run.id))
    return {
      stageNumber: number,
      name,
      runs: stageRuns.length,
      firstAttemptRate: stageRuns.length ? firstAttempts.length / stageRuns.length : null,
    }
  })
}

/**
 * The figures of each agent, the busiest first. Only AI teammates
 * get a name and a role here: screens know those of tools.
 */
export function agentsOf(
  { turns }: Recorded,
  teammates: readonly { id: string; name: string; role_title: string }[],
): AgentFigures[] {
  return [...new Set(turns.map(turn => turn.agent))]
    .map((agent): AgentFigures => {
      const ownTurns = turns.filter(turn => turn.agent === agent)
      const teammate = teammates.find(({ id }) => id === agent)
      return {
        agent,
        name: teammate?.name ?? null,
        role: teammate?.role_title ?? null,
        stages: [...new Set(ownTurns.map(turn => turn.stage_number))]
          // Stages that were removed have numbers below 1.
          .filter(number => number > 0)
          .sort((one, other) => one - other),
        model: ownTurns.findLast(turn => turn.model !== null)?.model ?? null,
        runs: endedTurns(ownTurns).length,
        successRate: successRateOf(ownTurns),
        avgDurationMs: averageDurationOf(ownTurns),
        tokens: tokensOf(ownTurns),
        costUsd: costOf(ownTurns),
      }
    })
    .sort((one, other) => other.runs - one.runs)
}

// A project's metrics as a table for spreadsheets.

import { csvCell } from '../../../common/metrics'
import type { AgentMetrics, Kpi } from '../records'

type Cell = string | number | null

export function metricsCsv(metrics: AgentMetrics, projectName: string): string {
  const { period, from, to, agent, kpis, runs, stages, delivery, agents } = metrics
  const kpi = (title: string, { value, previous }: Kpi, as: (n: number | null) => Cell = n => n) => [
    title,
    as(value),
    as(previous),
  ]
  const rows: Cell[][] = [
    ['Diviz uzaduza', projectName],
    ['Period', period, from, to],
    ['Agent', agent ?? 'All agents'],
    [],
    ['Metric', 'Value', 'Previous period'],
    kpi('Tasks completed', kpis.tasksCompleted),
    kpi('Success rate (%)', kpis.successRate, pct),
    kpi('Avg. task duration (s)', kpis.avgTaskDurationMs, seconds),
    kpi('Tokens used', kpis.tokens),
    kpi('Agent cost (USD)', kpis.costUsd, round),
    kpi('Human interventions', kpis.humanInterventions),
    [],
    [period === '24h' ? 'Hour' : 'Day', 'Succeeded', 'Failed'],
    ...runs.buckets.map(bucket => [bucket.start, bucket.succeeded, bucket.failed]),
    [],
    ['Stage', 'Name', 'Runs', 'First-attempt success (%)'],
    ...stages.map(stage => [stage.stageNumber, stage.name, stage.runs, pct(stage.firstAttemptRate)]),
    [],
    [
      'Stage',
      'Name',
      'Estimate (h)',
      'Agent (h)',
      'Human (h)',
      'Agent cost (USD)',
      `People cost (USD at ${delivery.hourlyRateUsd}/h)`,
    ],
    ...delivery.stages.map(stage => [
      stage.stageNumber,
      stage.name,
      hours(stage.estimateHours),
      hours(stage.agentHours),
      hours(stage.humanHours),
      round(stage.agentCostUsd),
      round((stage.humanHours ?? 0) * delivery.hourlyRateUsd),
    ]),
    [],
    ['Agent', 'Role', 'Stages', 'Model', 'Runs', 'Success (%)', 'Avg. time (s)', 'Tokens', 'Cost (USD)'],
    ...agents.map(one => [
      one.name ?? one.agent,
      one.role,
      one.stages.join(' '),
      one.model,
      one.runs,
      pct(one.successRate),
      seconds(one.avgDurationMs),
      one.tokens,
      round(one.costUsd),
    ]),
  ]
  return rows.map(row => `${row.map(csvCell).join(',')}\n`).join('')
}

function round(n: number | null, digits = 2): number | null {
  const factor = 10 ** digits
  return typeof n === 'number' && Number.isFinite(n) ? Math.round(n * factor) / factor : null
}

const pct = (share: number | null) => round(share === null ? null : share * 100, 1)
const seconds = (ms: number | null) => round(ms === null ? null : ms / 1000, 0)
const hours = (n: number | null) => round(n, 1)

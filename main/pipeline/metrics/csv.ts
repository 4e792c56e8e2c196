// A project's metrics as a table for spreadsheets.

import { csvCell } from '../../../common/metrics'
import type { AgentMetrics, Kpi } from '../records'

/**
 * Null stands for a figure that isn't known and becomes an empty cell, which differs from 0.
 */
type Cell = string | number | null

/**
 * Puts blocks of different widths below each other in one table, each with its own heading row.
 * Figures are rounded here, while the quoting of texts is left to csvCell.
 */
export function metricsCsv(metrics: AgentMetrics, projectName: string): string {
  const { period, from, to, agent, kpis, runs, stages, delivery, agents } = metrics
  const kpiRow = (title: string, { value, previous }: Kpi, format: (figure: number | null) => Cell) => [
    title,
    format(value),
    format(previous),
  ]
  // An empty row becomes a blank line between two blocks. People cost is worked out from the
  // unrounded hours: 0.5 h at 65 USD gives 32.5. Unknown hours count as 0 there, though their own
  // cell stays empty.
  const rows: Cell[][] = [
    ['Diviz uzaduza', projectName],
    ['Period', period, from, to],
    ['Agent', agent ?? 'All agents'],
    [],
    ['Metric', 'Value', 'Previous period'],
    kpiRow('Tasks completed', kpis.tasksCompleted, asItIs),
    kpiRow('Success rate (%)', kpis.successRate, pct),
    kpiRow('Avg. task duration (s)', kpis.avgTaskDurationMs, seconds),
    kpiRow('Tokens used', kpis.tokens, asItIs),
    kpiRow('Agent cost (USD)', kpis.costUsd, round),
    kpiRow('Human interventions', kpis.humanInterventions, asItIs),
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
    ...agents.map(figures => [
      figures.name ?? figures.agent,
      figures.role,
      figures.stages.join(' '),
      figures.model,
      figures.runs,
      pct(figures.successRate),
      seconds(figures.avgDurationMs),
      figures.tokens,
      round(figures.costUsd),
    ]),
  ]
  // The last row ends with a line break too.
  return rows.map(row => `${row.map(csvCell).join(',')}\n`).join('')
}

const asItIs = (figure: number | null) => figure

/**
 * Null stays null. Otherwise 3.456 becomes 345.6, then 346, then 3.46. Binary fractions can tip a
 * half downwards: 1.005 * 100 is slightly below 100.5, so the result is 1.
 */
function round(figure: number | null, digits = 2): number | null {
  const factor = 10 ** digits
  return figure === null ? null : Math.round(figure * factor) / factor
}

/** A share as a percentage. */
const pct = (share: number | null) => round(share === null ? null : share * 100, 1)
/**
 * Null is caught before the division, because null / 1000 would be 0 in JavaScript. 1499 ms gives
 * 1, and 61,500 ms gives 62.
 */
const seconds = (ms: number | null) => round(ms === null ? null : ms / 1000, 0)
/**
 * One decimal: 1.26 becomes 1.3.
 */
const hours = (figure: number | null) => round(figure, 1)

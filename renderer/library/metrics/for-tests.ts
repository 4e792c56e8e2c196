/** Two weeks of a project’s figures, for the tests of this screen. */
import type { AgentMetrics, DeliveryStage, MetricsReport } from '../../../main/pipeline/records'

const DAY = 86_400_000
/**
 * Noon in UTC, so that the buckets, which start a whole number of days later, keep their date in
 * time zones less than 12 hours away. Fourteen days on, the period ends at noon on March 6.
 */
const FIRST = Date.parse('2026-02-20T12:00:00Z')

/**
 * Feeds both the success rates and the delivery figures, so names and numbers of stages agree
 * between them. The last three have not run: their rate is null and their hours are 0. The
 * estimates add up to 320 hours, of which 240 belong to the first six stages. Those took 35 hours,
 * so 205 count as saved.
 */
const STAGES: [name: string, rate: number | null, estimate: number, agent: number, human: number][] = [
  ['Premise / Need', 1, 6, 0.4, 1.1],
  ['Features', 0.92, 10, 0.3, 0.9],
  ['Visual identity', 0.88, 20, 0.6, 2.5],
  ['Screen flow', 0.79, 32, 1.2, 3],
  ['Phase breakdown', 0.95, 12, 0.5, 1],
  ['Implementation', 0.91, 160, 14.5, 9],
  ['Testing', 0.71, 40, 2.1, 0.8],
  ['Deploy to test environment', null, 12, 0, 0],
  ['Automated validation', null, 20, 0, 0],
  ['Deploy to production', null, 8, 0, 0],
]

/** Succeeded and failed, day by day. */
const RUNS = [
  [11, 1],
  [3, 0],
  [0, 0],
  [14, 2],
  [18, 1],
  [16, 3],
  [21, 1],
  [17, 2],
  [2, 0],
  [0, 0],
  [19, 1],
  [23, 2],
  [20, 1],
  [9, 0],
]

/**
 * The fields in `more` come last and replace the defaults. The file name is made from the `id`
 * argument, so an id given in `more` doesn't change it. Months count from 0, so the report spans
 * March 3 to March 10, from midnight to midnight in the computer's own zone.
 */
export const reportOf = (id: string, more: Partial<MetricsReport> = {}): MetricsReport => ({
  id,
  kind: 'performance',
  title: 'Agent performance',
  status: 'ready',
  format: 'pdf',
  from: new Date(2026, 2, 3).toISOString(),
  to: new Date(2026, 2, 10).toISOString(),
  summary: null,
  schedule: null,
  createdAt: new Date(FIRST).toISOString(),
  fileName: `${id}.pdf`,
  ...more,
})

/**
 * Fields in `more` replace whole branches: giving `kpis` means giving all six. Several figures are
 * written out by hand and have to agree with the daily runs: 173 succeeded and 14 failed make the
 * total of 187, the rate of 0.925 and the 150 + 37 runs of the two agents. Only the first six
 * stages are completed, so Testing has hours and an estimate but isn't approved, which makes the
 * delivery summary partial.
 */
export const metricsOf = (more: Partial<AgentMetrics> = {}): AgentMetrics => ({
  projectId: 'prj_tidewatch',
  period: '14d',
  agent: null,
  from: new Date(FIRST).toISOString(),
  to: new Date(FIRST + 14 * DAY).toISOString(),
  timeZone: 'UTC',
  kpis: {
    tasksCompleted: { value: 173, previous: 154 },
    successRate: { value: 0.925, previous: 0.894 },
    avgTaskDurationMs: { value: 402_000, previous: 450_000 },
    tokens: { value: 41_800_000, previous: 38_600_000 },
    costUsd: { value: 63.4, previous: 59.9 },
    humanInterventions: { value: 21, previous: 17 },
  },
  runs: {
    total: 187,
    buckets: RUNS.map(([succeeded = 0, failed = 0], day) => ({
      start: new Date(FIRST + day * DAY).toISOString(),
      succeeded,
      failed,
    })),
  },
  stages: STAGES.map(([name, firstAttemptRate], index) => ({
    stageNumber: index + 1,
    name,
    firstAttemptRate,
    runs: firstAttemptRate === null ? 0 : 20 - index,
  })),
  delivery: {
    hourlyRateUsd: 65,
    iteration: null,
    source: { stageNumber: 5 },
    stages: STAGES.map(
      ([name, , estimateHours, agentHours, humanHours], index): DeliveryStage => ({
        stageNumber: index + 1,
        name,
        estimateHours,
        agentHours,
        humanHours,
        agentCostUsd: agentHours * 3.2,
        completed: index < 6,
      }),
    ),
  },
  agents: [
    {
      agent: 'claude_code',
      name: null,
      role: null,
      stages: [7, 6],
      model: 'claude-large-4-5',
      runs: 150,
      successRate: 0.94,
      avgDurationMs: 420_000,
      tokens: 39_000_000,
      costUsd: 61.2,
    },
    {
      agent: 'gemini',
      name: null,
      role: null,
      stages: [7],
      model: null,
      runs: 37,
      successRate: 0.78,
      avgDurationMs: 61_000,
      tokens: 2_800_000,
      costUsd: null,
    },
  ],
  availableAgents: [
    { agent: 'claude_code', name: null },
    { agent: 'gemini', name: null },
  ],
  reports: [reportOf('rep_1')],
  ...more,
})

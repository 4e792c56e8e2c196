/** Loads a project's figures for a period, of one agent or of all, and has empty ones to show in their place. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { AgentMetrics, MetricsPeriod } from '../../../main/pipeline/records'
import type { Stage } from '../../../main/session/records'
import { useApi } from '../../ui/data'

const REFRESH_MS = 60_000

type Answer = { supported: true; metrics: AgentMetrics } | { supported: false }

/** An older service has no metrics. That isn't a failure, but something to tell the user. */
async function load(projectId: string, period: MetricsPeriod, agent: string | null): Promise<Result<Answer>> {
  const answer = await window.plovin!.metrics.get(projectId, { period, agent })
  if (answer.ok) return { ok: true, data: { supported: true, metrics: answer.data } }
  if (answer.error.code !== 'metrics_unsupported') return answer
  return { ok: true, data: { supported: false } }
}

export function useMetrics(projectId: string, period: MetricsPeriod, agent: string | null) {
  const loaded = useApi('metrics.get', () => load(projectId, period, agent), [projectId, period, agent], {
    everyMs: REFRESH_MS,
  })
  // After a change of the period or agent, the old figures stay on the screen for the moment until the new ones are there.
  const [lastAnswer, setLastAnswer] = useState(loaded.data)
  if (loaded.data && loaded.data !== lastAnswer) setLastAnswer(loaded.data)
  return {
    /** The answer for the chosen period and agent. Null while that is loading. */
    current: loaded.data,
    /** The current answer, or until it is there the one before. */
    shown: loaded.data ?? (loaded.loading ? lastAnswer : null),
    busy: loaded.loading || loaded.refreshing,
    error: loaded.error,
    reload: loaded.reload,
  }
}

const UNKNOWN = { value: null, previous: null }

/** Metrics without any figures. The project's stages are named in them already. */
export const emptyMetrics = (period: MetricsPeriod, stages: readonly Stage[]): AgentMetrics => ({
  projectId: '',
  period,
  agent: null,
  from: '',
  to: '',
  timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  kpis: {
    tasksCompleted: UNKNOWN,
    successRate: UNKNOWN,
    avgTaskDurationMs: UNKNOWN,
    tokens: UNKNOWN,
    costUsd: UNKNOWN,
    humanInterventions: UNKNOWN,
  },
  runs: { total: 0, buckets: [] },
  stages: stages.map(({ number, name }) => ({ stageNumber: number, name, firstAttemptRate: null, runs: 0 })),
  // The rate that the services reckon with.
  delivery: { hourlyRateUsd: 65, iteration: null, source: null, stages: [] },
  agents: [],
  availableAgents: [],
  reports: [],
})

/** The figures of a project for a period, of one agent or all of them, and what stands in for them. */
import { useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { AgentMetrics, MetricsPeriod } from '../../../main/pipeline/records'
import type { Stage } from '../../../main/session/records'
import { useApi } from '../../ui/data'

const REFRESH_MS = 60_000

type Answer = { supported: true; metrics: AgentMetrics } | { supported: false }

/** An older service doesn't count yet: that is an answer too. */
async function load(projectId: string, period: MetricsPeriod, agent: string | null): Promise<Result<Answer>> {
  const answer = await window.plovin!.metrics.get(projectId, { period, agent })
  if (answer.ok) return { ok: true, data: { supported: true, metrics: answer.data } }
  return answer.error.code === 'metrics_unsupported' ? { ok: true, data: { supported: false } } : answer
}

export function useMetrics(projectId: string, period: MetricsPeriod, agent: string | null) {
  const loaded = useApi('metrics.get', () => load(projectId, period, agent), [projectId, period, agent], {
    everyMs: REFRESH_MS,
  })
  // What was asked for before stays until the new figures are there, which is mostly a moment.
  const [last, setLast] = useState(loaded.data)
  if (loaded.data && loaded.data !== last) setLast(loaded.data)
  return {
    /** Only for the period and the agent that are chosen. */
    current: loaded.data,
    shown: loaded.data ?? (loaded.loading ? last : null),
    busy: loaded.loading || loaded.refreshing,
    error: loaded.error,
    reload: loaded.reload,
  }
}

const UNKNOWN = { value: null, previous: null }

/** Names the project's stages before there is anything to say of them. */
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
  delivery: { hourlyRateUsd: 65, source: null, stages: [] },
  agents: [],
  availableAgents: [],
  reports: [],
})

import type { MetricsPeriod, ReportFormat, ReportKind } from '../../common/metrics'
// What people say about artifacts, and what the work of agents and people has taken, as the pipeline service keeps it.

// ── Comments on artifacts ────────────────────────────────────────────────────────────────────────────────────────

export interface Comment {
  id: string
  artifactId: string
  text: string
  anchor: CommentAnchor | null
  /** The author's name. */
  author: string
  authorId: string
  /** The comment that this one answers. */
  parentId: string | null
  /** The version that the author looked at. */
  version: number | null
  resolved: boolean
  sentAsChangeRequest: boolean
  /** The run that took up the change request. */
  runId: string | null
  createdAt: string
}

/** What somebody has said of a stage's document, and nobody has settled or sent to its agent. */
export interface OpenComment extends Pick<Comment, 'id' | 'author' | 'text'> {
  fileName: string
}

/** What a comment is about, as far as its author has said it. */
export interface CommentAnchor {
  section: string | null
  line: number | null
  quote: string | null
}

// ── Metrics ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type { MetricsPeriod, ReportFormat, ReportKind }

/** One turn of an agent. */
export interface AgentTurnRecord {
  /** An AI teammate when one runs the turn, else the tool. */
  agent: string
  engine: string
  model: string | null
  purpose: string
  taskId: string | null
  startedAt: string
  finishedAt: string
  durationMs: number
  status: 'succeeded' | 'failed' | 'canceled'
  error: string | null
  inputTokens: number | null
  outputTokens: number | null
  cacheReadTokens: number | null
  /** Null: the model has no known price. */
  costUsd: number | null
}

/** Something a person had to do for the work to go on. */
export type InterventionKind = 'retry' | 'override' | 'answer' | 'change_request' | 'message'

/** A figure of the period, and the same figure of the period before. */
export interface Kpi {
  value: number | null
  previous: number | null
}

/** Shares go from 0 to 1; what can't be known is null. */
export interface AgentMetrics {
  projectId: string
  period: MetricsPeriod
  /** Null: all agents. */
  agent: string | null
  from: string
  to: string
  timeZone: string
  kpis: {
    tasksCompleted: Kpi
    successRate: Kpi
    avgTaskDurationMs: Kpi
    tokens: Kpi
    costUsd: Kpi
    humanInterventions: Kpi
  }
  /** By hour for a day, else by day. */
  runs: { total: number; buckets: { start: string; succeeded: number; failed: number }[] }
  stages: { stageNumber: number; name: string; runs: number; firstAttemptRate: number | null }[]
  delivery: {
    hourlyRateUsd: number
    /** In a loop, the iteration that all figures are of. An older service counts all together. */
    iteration?: number | null
    /** The stage that estimated the others. */
    source: { stageNumber: number } | null
    stages: DeliveryStage[]
  }
  agents: AgentFigures[]
  availableAgents: { agent: string; name: string | null }[]
  reports: MetricsReport[]
}

export interface DeliveryStage {
  stageNumber: number
  name: string
  estimateHours: number | null
  agentHours: number
  humanHours: number
  agentCostUsd: number
  completed: boolean
}

export interface AgentFigures {
  agent: string
  name: string | null
  role: string | null
  stages: number[]
  model: string | null
  runs: number
  successRate: number | null
  avgDurationMs: number | null
  tokens: number
  costUsd: number | null
}

export interface MetricsReport {
  id: string
  kind: ReportKind
  title: string
  status: 'queued' | 'ready' | 'failed'
  format: ReportFormat
  from: string
  /** Not part of the report any more. */
  to: string
  summary: string | null
  schedule: 'weekly' | 'monthly' | null
  createdAt: string
  fileName: string
}

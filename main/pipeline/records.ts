// The records of comments on artifacts, and of metrics: what the work of agents and people has cost. The pipeline
// service keeps them.

import type { MetricsPeriod, ReportFormat, ReportKind } from '../../common/metrics'

// ── Comments on artifacts ────────────────────────────────────────────────────────────────────────────────────────

export interface Comment {
  id: string
  artifactId: string
  text: string
  anchor: CommentAnchor | null
  /** The author's name. */
  author: string
  authorId: string
  /** The id of the comment that this one answers. */
  parentId: string | null
  /** The version that the author looked at. */
  version: number | null
  resolved: boolean
  /** The comment has gone to the stage's agent, as a request for a change. */
  sentAsChangeRequest: boolean
  /** The run in which the agent took up the request. */
  runId: string | null
  createdAt: string
}

/** A comment on a stage's document that is neither resolved nor sent to the stage's agent. */
export interface OpenComment extends Pick<Comment, 'id' | 'author' | 'text'> {
  fileName: string
}

/** The place in the document that a comment is about. */
export interface CommentAnchor {
  section: string | null
  line: number | null
  quote: string | null
}

// ── Metrics ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type { MetricsPeriod, ReportFormat, ReportKind }

/** One turn of an agent, for the count of usage. */
export interface AgentTurnRecord {
  /** The AI teammate that the turn is counted for, or else the agent itself: "claude_code" */
  agent: string
  /** The program that has run the agent: "claude_code", "codex", "opencode" or "gemini" */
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

/** The metrics of a project in one period. Shares go from 0 to 1. A figure is null when it can't be known. */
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
  /** The runs by hour when the period is a day, else by day. */
  runs: { total: number; buckets: { start: string; succeeded: number; failed: number }[] }
  stages: { stageNumber: number; name: string; runs: number; firstAttemptRate: number | null }[]
  delivery: {
    hourlyRateUsd: number
    /** The iteration that the figures belong to. Null: the project has only one. */
    iteration: number | null
    /** The stage whose document has the estimates. Null: there are none. */
    source: { stageNumber: number } | null
    stages: DeliveryStage[]
  }
  agents: AgentFigures[]
  availableAgents: { agent: string; name: string | null }[]
  reports: MetricsReport[]
}

/** How long a stage was estimated to take people, and what it has taken. */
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
  /** The first moment that the report covers. */
  from: string
  /** The first moment that it doesn't cover any more. */
  to: string
  summary: string | null
  schedule: 'weekly' | 'monthly' | null
  createdAt: string
  fileName: string
}

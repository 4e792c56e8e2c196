// Records for the project's metrics: what agents' turns have cost, where people had to help, and how long the build
// plan expects the stages to take.

import type { Result } from '../../core/result'
import { inTime } from '../../core/time-limit'
import { path } from '../../session'
import type { AgentTurnRecord, InterventionKind } from '../records'
import { send } from './send'

/** In characters. */
const LONGEST_ERROR = 300
const LONGEST_NOTE = 200

/** The approval that sends the estimates doesn't wait longer for the service. */
const ESTIMATES_MS = 10_000

/** What a turn was for. */
export interface TurnContext {
  runId: string
  purpose: string
  taskId?: string | null
  /** The AI teammate that the turn is counted for. Without it, the agent itself. */
  agent?: string | null
}

export interface FinishedTurn {
  engine: 'claude_code' | 'codex' | 'opencode' | 'gemini'
  /** When the turn began, in milliseconds. */
  startedAt: number
  result: {
    ok: boolean
    /** The model's name for people: "OpenCode · qwen3" */
    model: string | null
    error: string | null
    code: string | null
    durationMs: number
    costUsd: number
    /** The model has no known price. */
    costUnknown?: boolean
    usage?: { inputTokens?: number; outputTokens?: number; cacheReadTokens?: number }
  }
}

export function recordTurn(context: TurnContext, turn: FinishedTurn): void {
  void send('turns', 'POST', path`/runs/${context.runId}/agent-turns`, turnRecord(context, turn, Date.now()))
}

function turnRecord(context: TurnContext, turn: FinishedTurn, finishedAt: number): AgentTurnRecord {
  const { engine, startedAt, result } = turn
  const { ok, error, usage } = result
  return {
    // Agents are counted by the ids of their tools, and Codex belongs to "chatgpt".
    agent: context.agent ?? (engine === 'codex' ? 'chatgpt' : engine),
    engine,
    model: result.model?.replace(/^(OpenCode|Claude Code|ChatGPT) · /, '') || null,
    purpose: context.purpose,
    taskId: context.taskId ?? null,
    startedAt: new Date(startedAt).toISOString(),
    finishedAt: new Date(finishedAt).toISOString(),
    // The clock may have been put back during the turn.
    durationMs: result.durationMs || Math.max(0, finishedAt - startedAt),
    status: statusOf(result),
    error: (!ok && error?.slice(0, LONGEST_ERROR)) || null,
    inputTokens: usage?.inputTokens ?? null,
    outputTokens: usage?.outputTokens ?? null,
    cacheReadTokens: usage?.cacheReadTokens ?? null,
    costUsd: result.costUnknown ? null : result.costUsd,
  }
}

function statusOf({ ok, code }: FinishedTurn['result']): AgentTurnRecord['status'] {
  if (ok) return 'succeeded'
  return code === 'canceled' ? 'canceled' : 'failed'
}

interface InterventionRecord {
  stageNumber: number
  runId: string | null
  taskId: string | null
  kind: InterventionKind
  note: string | null
}

export function recordIntervention(projectId: string, { note, ...intervention }: InterventionRecord): void {
  void send('interventions', 'POST', path`/projects/${projectId}/interventions`, {
    ...intervention,
    note: note?.slice(0, LONGEST_NOTE) ?? null,
    at: new Date().toISOString(),
  })
}

interface EstimatesRecord {
  /** The document that the estimates stand in. */
  source: {
    stageNumber: number
    runId: string | null
    artifactId: string | null
    artifactVersion: number | null
  }
  stages: { stageNumber: number; hours: number; basis: string | null }[]
}

/** Null: there was nothing to send, the service doesn't take estimates, or it didn't answer in time. */
export async function putEstimates(
  projectId: string,
  estimates: EstimatesRecord,
): Promise<Result<unknown> | null> {
  if (!estimates.stages.length) return null
  return inTime(ESTIMATES_MS, send('estimates', 'PUT', path`/projects/${projectId}/estimates`, estimates))
}

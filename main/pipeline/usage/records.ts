// What the work of agents has cost, where people had to help, and how much time a build plan expects.

import type { Result } from '../../core/result'
import { inTime } from '../../core/time-limit'
import { path } from '../../session'
import type { AgentTurnRecord, InterventionKind } from '../records'
import { send } from './send'

const LONGEST_ERROR = 300
const LONGEST_NOTE = 200

/** How long an approval waits to hear what became of its estimates. */
const PATIENCE_MS = 10_000

export interface TurnContext {
  runId: string
  purpose: string
  taskId?: string | null
  /** The AI teammate that runs the turn. */
  agent?: string | null
}

export interface FinishedTurn {
  engine: 'claude_code' | 'codex' | 'opencode' | 'gemini'
  /** When it began, in ms. */
  startedAt: number
  result: {
    ok: boolean
    /** As people are shown it: "OpenCode · qwen3". */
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

function turnRecord(context: TurnContext, turn: FinishedTurn, finished: number): AgentTurnRecord {
  const { engine, startedAt, result } = turn
  const { ok, error, code, usage } = result
  return {
    agent: context.agent ?? (engine === 'codex' ? 'chatgpt' : engine),
    engine,
    model: result.model?.replace(/^(OpenCode|Claude Code|ChatGPT) · /, '') || null,
    purpose: context.purpose,
    taskId: context.taskId ?? null,
    startedAt: new Date(startedAt).toISOString(),
    finishedAt: new Date(finished).toISOString(),
    // The clock may have been put back meanwhile.
    durationMs: result.durationMs || Math.max(0, finished - startedAt),
    status: ok ? 'succeeded' : code === 'canceled' ? 'canceled' : 'failed',
    error: (!ok && error?.slice(0, LONGEST_ERROR)) || null,
    inputTokens: usage?.inputTokens ?? null,
    outputTokens: usage?.outputTokens ?? null,
    cacheReadTokens: usage?.cacheReadTokens ?? null,
    costUsd: result.costUnknown ? null : result.costUsd,
  }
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
  /** The document that they stand in. */
  source: {
    stageNumber: number
    runId: string | null
    artifactId: string | null
    artifactVersion: number | null
  }
  stages: { stageNumber: number; hours: number; basis: string | null }[]
}

/** Null: there was nothing to send, or nobody took it. */
export async function putEstimates(
  projectId: string,
  estimates: EstimatesRecord,
): Promise<Result<unknown> | null> {
  if (!estimates.stages.length) return null
  return inTime(PATIENCE_MS, send('estimates', 'PUT', path`/projects/${projectId}/estimates`, estimates))
}

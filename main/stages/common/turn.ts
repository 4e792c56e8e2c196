// One turn of a stage's agent: shown while it goes on, and written into the run's log when it is over.

import { type AgentTurnOptions, type AgentTurnResult, runAgentTurn } from '../../agents'
import type { Run, RunLogChunk } from '../../session/records'
import { line } from './log'
import { type RetryNotice, retryActivity, withRetries } from './retries'
import type { Authored } from './stage-record'
import { type StepDriver, tell } from './steps'
import { type Job, QUITTING } from './work'

export interface TurnWords {
  /** "Claude is writing…" */
  writing: string
  /** What the log keeps of an attempt that is made again. */
  retried(notice: RetryNotice): RunLogChunk
}

/** Throws when the turn fails. */
export async function turn<R extends Authored, V>(
  driver: StepDriver<R, V>,
  r: R,
  run: Run,
  { signal, say }: Job,
  options: AgentTurnOptions,
  { writing, retried }: TurnWords,
): Promise<AgentTurnResult> {
  const notes: RunLogChunk[] = []
  let costUsd = 0
  const attempt = async () => {
    const result = await runAgentTurn({
      ...options,
      signal,
      onBlock(block) {
        const isText = block.kind === 'text'
        r.live.push(isText ? line.assistant(block.text) : line.tool(block.summary))
        say(isText ? writing : block.summary)
      },
    })
    costUsd += result.costUsd
    return result
  }
  const result = await withRetries(attempt, {
    signal,
    onRetry(notice) {
      notes.push(retried(notice))
      r.live = [...notes]
      say(retryActivity(notice))
    },
  })
  if (signal.reason === QUITTING) throw new Error(QUITTING)
  const { ok, error, durationMs, sessionId, model } = result
  const said = [
    ...r.live,
    ...(sessionId && sessionId !== options.sessionId
      ? [line.event({ type: 'session', sessionId, model })]
      : []),
    line.event({ type: 'turn', ok, costUsd, durationMs, error }),
  ]
  r.live = []
  await tell(driver, r, run, said)
  if (!ok) throw new Error(error || 'The agent’s turn failed.')
  return result
}

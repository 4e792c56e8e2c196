// Words why an agent's turn has ended early. The stages recognise these failures by their codes, and people read the sentences in
// the records of the runs.

import { counted } from '../../../common/amounts'
import { config } from '../../core/config'
import { explainFailure } from '../../core/process'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { isExternalAgentLimit } from '../limits/messages'
import type { EndedAgent } from './run-agent'

// How long a turn may take, unless whoever begins it gives another time. The application's settings can change the first one, but
// not the one for Codex.
const DEFAULT_LIMIT_MS = 20 * 60_000
export const CODEX_LIMIT_MS = 25 * 60_000

export const turnTimeLimit = (timeoutMs: number | undefined): number =>
  timeoutMs ?? config().agentTurnTimeoutMs ?? DEFAULT_LIMIT_MS

/** "20 minutes", "59 seconds" */
function limitText(ms: number): string {
  if (ms >= 60_000) return counted(Math.round(ms / 60_000), 'minute')
  return counted(Math.round(Math.max(1, ms / 1000)), 'second')
}

export const timedOutFailure = (agent: string, ms: number): Failure =>
  newFailure('timeout', `${agent} didn’t finish within ${limitText(ms)}.`)

export const killedFailure = (agent: string, signal: string): Failure =>
  newFailure('crash', `${agent} stopped unexpectedly (${signal}) before finishing its turn.`)

/** For a program that has ended with an exit code. When it couldn't even start there is none, and the reason stands alone. */
export function exitFailure(
  agent: string,
  ended: Pick<EndedAgent, 'code' | 'spawnError' | 'otherOutput'>,
): Failure {
  const reason = reasonOfEnd(ended)
  const failure = failureInWords(reason)
  if (!ended.code) return failure
  const code = failure.code === 'quota' ? 'quota' : 'exit'
  return newFailure(code, `${agent} exited with code ${ended.code}: ${reason}`)
}

/** Lines that agents print at the beginning although all is well. The reason of an error stands below them. */
const NOTICE = /^\s*(?:(?:security )?warning\b|YOLO mode is enabled|- |Ripgrep is not available)/i

export function reasonOfEnd({
  spawnError,
  otherOutput,
}: Pick<EndedAgent, 'spawnError' | 'otherOutput'>): string {
  const lines = otherOutput.split('\n')
  const line = lines.find(each => /^\s*error\b/i.test(each)) ?? lines.find(each => !NOTICE.test(each))
  return explainFailure(spawnError ?? line ?? '')
}

/** A failure that is only known by the agent's own words: they tell whether it is a usage limit. */
export const failureInWords = (message: string): Failure =>
  newFailure(isExternalAgentLimit(message) ? 'quota' : 'error', message)

export const notInstalled = (message: string, toolId: string): Failure =>
  newFailure('missing', message, inIntegrations(toolId))

export const KEY_REFUSED = newFailure('refused', 'The Plovin Platform rejected the AI gateway key.')

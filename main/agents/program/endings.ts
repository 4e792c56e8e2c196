// Why a turn has ended early, in the words that the stages and the runs' records know it by.

import { counted } from '../../../common/amounts'
import { config } from '../../core/config'
import { explainFailure } from '../../core/process'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { isExternalAgentLimit } from '../limits/messages'
import type { EndedAgent } from './run-agent'

// How long a turn may take where whoever begins it doesn't say. Codex works on longer by itself, and no setting changes that.
const DEFAULT_LIMIT_MS = 20 * 60_000
export const CODEX_LIMIT_MS = 25 * 60_000

export const timeLimit = (timeoutMs: number | undefined): number =>
  timeoutMs ?? config().agentTurnTimeoutMs ?? DEFAULT_LIMIT_MS

/** "20 minutes", "59 seconds" */
function limitText(ms: number): string {
  const [count, unit] = ms >= 60_000 ? [ms / 60_000, 'minute'] : [Math.max(1, ms / 1000), 'second']
  return counted(Math.round(count), unit)
}

export const timedOutFailure = (agent: string, ms: number): Failure =>
  newFailure('timeout', `${agent} didn’t finish within ${limitText(ms)}.`)

export const killedFailure = (agent: string, signal: string): Failure =>
  newFailure('crash', `${agent} stopped unexpectedly (${signal}) before finishing its turn.`)

/** Without a code, as of a program that never ran, the reason alone. */
export function exitFailure(agent: string, ended: Pick<EndedAgent, 'code' | 'spawnError' | 'said'>): Failure {
  const reason = explainEnd(ended)
  const said = saidFailure(reason)
  if (!ended.code) return said
  const code = said.code === 'quota' ? 'quota' : 'exit'
  return newFailure(code, `${agent} exited with code ${ended.code}: ${reason}`)
}

/** Agents say these things although all is well, and first of all. */
const NOTICE = /^\s*(?:(?:security )?warning\b|YOLO mode is enabled|- |Ripgrep is not available)/i

export function explainEnd({ spawnError, said }: Pick<EndedAgent, 'spawnError' | 'said'>): string {
  const lines = said.split('\n')
  const line = lines.find(each => /^\s*error\b/i.test(each)) ?? lines.find(each => !NOTICE.test(each))
  return explainFailure(spawnError ?? line ?? '')
}

/** What an agent says itself is known by its words. */
export const saidFailure = (message: string): Failure =>
  newFailure(isExternalAgentLimit(message) ? 'quota' : 'error', message)

export const notInstalled = (message: string, toolId: string): Failure =>
  newFailure('missing', message, inIntegrations(toolId))

export const KEY_REFUSED = newFailure('refused', 'The Plovin Platform rejected the AI gateway key.')

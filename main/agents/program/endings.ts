// Why a turn has ended early, in the words that the stages and the runs' records know it by.

import { config } from '../../core/config'
import { explainFailure } from '../../core/process'
import type { EndedAgent } from './run-agent'

const DEFAULT_LIMIT_MS = 20 * 60_000

export const timeLimit = (timeoutMs: number | undefined): number =>
  timeoutMs ?? config().agentTurnTimeoutMs ?? DEFAULT_LIMIT_MS

/** "20 minutes", "59 seconds" */
export function limitText(ms: number): string {
  const [count, unit] = ms >= 60_000 ? [ms / 60_000, 'minute'] : [Math.max(1, ms / 1000), 'second']
  const rounded = Math.round(count)
  return `${rounded} ${unit}${rounded === 1 ? '' : 's'}`
}

export const timedOutFailure = (agent: string, ms: number): string =>
  `${agent} didn’t finish within ${limitText(ms)}.`

export const killedFailure = (agent: string, signal: string): string =>
  `${agent} stopped unexpectedly (${signal}) before finishing its turn.`

/** Without a code, as of a program that never ran, the reason alone. */
export function exitFailure(agent: string, ended: Pick<EndedAgent, 'code' | 'spawnError' | 'said'>): string {
  const reason = explainEnd(ended)
  return ended.code ? `${agent} exited with code ${ended.code}: ${reason}` : reason
}

/** Agents say these things although all is well, and first of all. */
const NOTICE = /^\s*(?:warning\b|- |Ripgrep is not available)/i

export function explainEnd({ spawnError, said }: Pick<EndedAgent, 'spawnError' | 'said'>): string {
  const lines = said.split('\n')
  const line = lines.find(each => /^\s*error\b/i.test(each)) ?? lines.find(each => !NOTICE.test(each))
  return explainFailure(spawnError ?? line ?? '')
}

export const KEY_REFUSED = 'The Plovin Platform rejected the AI gateway key.'

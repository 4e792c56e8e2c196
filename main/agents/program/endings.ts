// Why a turn has ended early, in the words that the stages and the runs' records know it by.

import { config } from '../../core/config'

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

export const exitFailure = (agent: string, code: number | null, detail: string): string =>
  code ? `${agent} exited with code ${code}: ${detail}` : detail

export const KEY_REFUSED = 'The Plovin Platform rejected the AI gateway key.'

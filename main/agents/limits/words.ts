// How the user is told that another tool goes on where a subscription has reached its limit.

import type { ModelProvider } from '../../integrations'
import type { AgentChoice } from '../turn'
import { formatHarnessLimitUntil } from './memory'

export type Via = NonNullable<AgentChoice['via']>

export const harnessFallbackReason = (
  product: string,
  via: Via = 'opencode',
  model?: string,
  provider: ModelProvider = 'plovin_platform',
): string => `${product} hit its usage limit — ${goesOn(product, via, model, provider)}`

export const harnessSkipReason = (
  product: string,
  via: Via,
  untilLabel: string | null,
  model?: string,
  provider: ModelProvider = 'plovin_platform',
): string => `${stillLimited(product, untilLabel)} — ${goesOn(product, via, model, provider)}`

export const stillLimited = (product: string, untilLabel: string | null): string =>
  `${product} is still over its usage limit${untilLabel ? ` until ${untilLabel}` : ''}`

/** Of a turn that failed because nobody could stand in. The limit is what the user can wait for. */
export const limitBehind = (product: string, until: string | null, other: string, error: string): string =>
  `${product} is over its usage limit${until ? ` until ${until}` : ''}, and ${other} couldn’t take over: ${error}`

function goesOn(product: string, via: Via, model: string | undefined, provider: ModelProvider): string {
  if (via === 'same_agent') {
    const models = model ? `Plovin Platform model “${model}”` : 'Plovin Platform models'
    return `continuing on ${product} with ${models} (Plovin credits).`
  }
  return provider === 'ollama'
    ? 'using OpenCode on Ollama models (no Plovin credits).'
    : 'using OpenCode on Plovin Platform models (Plovin credits).'
}

/** What runs in place of Claude Code while its limit is remembered. */
export function skipLimitedClaude(hasOpenCode: boolean, provider: ModelProvider): AgentChoice {
  const until = formatHarnessLimitUntil('claude_code')
  const why = stillLimited('Claude Code', until)
  if (!hasOpenCode) {
    const reason = harnessSkipReason('Claude Code', 'same_agent', until)
    return { engine: 'claude_code', plovin: true, via: 'same_agent', reason, why }
  }
  const reason = harnessSkipReason('Claude Code', 'opencode', until, undefined, provider)
  return { engine: 'opencode', via: 'opencode', reason, why }
}

// How the user is told that another tool does the work of the one that they would expect, as after a usage limit.

import type { ModelProvider } from '../../../common/connections'
import { formatReset } from '../../../common/times'
import { toolName } from '../../../common/tools'
import type { AgentPick, Lack } from '../../../common/who-can'
import { OS } from '../../core/platform'
import { primaryProvider } from '../neighbours'
import { runsOn } from '../products'
import type { AgentChoice } from '../turn'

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

const stillLimited = (product: string, untilLabel: string | null): string =>
  `${product} is still over its usage limit${untilLabel ? ` until ${untilLabel}` : ''}`

function goesOn(product: string, via: Via, model: string | undefined, provider: ModelProvider): string {
  if (via === 'same_agent') {
    const models = model ? `Plovin Platform model “${model}”` : 'Plovin Platform models'
    return `continuing on ${product} with ${models} (Plovin credits).`
  }
  return provider === 'ollama'
    ? 'using OpenCode on Ollama models (no Plovin credits).'
    : 'using OpenCode on Plovin Platform models (Plovin credits).'
}

/** Why a stage's agent doesn't take its turn, for a sentence that goes on. */
export function whyInstead({ toolId, why, until }: Lack): string {
  if (why === 'over_limit') return stillLimited(toolName(toolId), until ? formatReset(until) : null)
  if (why === 'not_connected') return `${toolName(toolId)} isn’t connected in Integrations`
  return toolId === 'gemini'
    ? `Gemini CLI isn’t installed on ${OS.thisDevice}`
    : `${toolName(toolId)} isn’t installed`
}

/** And what happens in place of that. */
export function insteadReason(choice: AgentPick, lack: Lack, via: Via | undefined): string {
  const provider = primaryProvider()
  if (lack.why !== 'over_limit' || !via) return `${whyInstead(lack)} — using ${runsOn(choice, provider)}.`
  return `${whyInstead(lack)} — ${goesOn(toolName(lack.toolId), via, undefined, provider)}`
}

// How the user is told that another tool does the work of the one that they would expect, as after a usage limit.

import { formatReset } from '../../../common/times'
import { toolName } from '../../../common/tools'
import type { AgentPick, Lack } from '../../../common/who-can'
import { providerPlan } from '../../connectors/ollama/turns'
import { OS } from '../../core/platform'
import { runsOn } from '../products'
import type { AgentChoice } from '../turn'

/** Who goes on after a usage limit: OpenCode, or the same agent with a model that the platform's credits pay for. */
export type Via = NonNullable<AgentChoice['via']>

/**
 * Tells that an agent has reached its usage limit, and what goes on in its place. `remembered`: it had reached the limit in an
 * earlier turn already.
 */
export function takeOverReason(
  lack: Lack,
  via: Via,
  { remembered = true, model }: { remembered?: boolean; model?: string } = {},
): string {
  const name = toolName(lack.toolId)
  const why = remembered ? whyInstead(lack) : `${name} hit its usage limit`
  if (via === 'same_agent') {
    const models = model ? `Plovin Platform model “${model}”` : 'Plovin Platform models'
    return `${why} — continuing on ${name} with ${models} (Plovin credits).`
  }
  return providerPlan().primary === 'ollama'
    ? `${why} — using OpenCode on Ollama models (no Plovin credits).`
    : `${why} — using OpenCode on Plovin Platform models (Plovin credits).`
}

/** Why a stage's agent doesn't take its turn, as the beginning of a sentence: "Claude Code isn’t installed" */
export function whyInstead({ toolId, why, until }: Lack): string {
  const name = toolName(toolId)
  if (why === 'over_limit') {
    return `${name} is still over its usage limit${until ? ` until ${formatReset(until)}` : ''}`
  }
  if (why === 'not_connected') return `${name} isn’t connected in Integrations`
  return toolId === 'gemini' ? `Gemini CLI isn’t installed on ${OS.thisDevice}` : `${name} isn’t installed`
}

/** The whole sentence: why the stage's agent doesn't take its turn, and which one does. */
export const insteadReason = (choice: AgentPick, lack: Lack, via: Via | undefined): string =>
  lack.why === 'over_limit' && via
    ? takeOverReason(lack, via)
    : `${whyInstead(lack)} — using ${runsOn(choice, providerPlan().primary)}.`

// What a turn's failure says when another agent had to do it: what keeps the first one away is what the user can mend, or wait
// for. Every further try names the same.

import { formatReset } from '../../common/times'
import { toolName } from '../../common/tools'
import { lackText, mendOf } from '../../common/who-can'
import { providerPlan } from '../connectors/ollama/turns'
import { inIntegrations } from '../core/result'
import { whyInstead } from './limits/words'
import { runsOn } from './products'
import type { AgentTurnResult } from './turn'

/** With these codes, whoever had to stand in has no program or no models here. The user never chose them, and reads nothing of them. */
const NEVER_SET_UP: readonly (string | null)[] = ['missing', 'no_model', 'not_set_up']

export function withCause(result: AgentTurnResult): AgentTurnResult {
  const { error, code, model, insteadOf, via } = result
  if (error === null || code === 'canceled' || !insteadOf) return result
  if (!model && NEVER_SET_UP.includes(code)) {
    return { ...result, error: lackText(insteadOf), way: mendOf(insteadOf) }
  }

  const { toolId, why, until } = insteadOf
  // An agent that has begun isn't kept away by what it is missing: its own error says what went wrong.
  if (model && why !== 'over_limit') return result

  // Codex goes on with the platform's models, and is noted down as OpenCode: `runsOn` would name that.
  const isCodex = toolId === 'chatgpt' && via === 'same_agent'
  const substitute = isCodex ? 'the Plovin Platform' : runsOn(result, providerPlan().primary)
  const cause =
    why === 'over_limit'
      ? `${toolName(toolId)} is over its usage limit${until ? ` until ${formatReset(until)}` : ''}`
      : whyInstead(insteadOf)
  return {
    ...result,
    error: `${cause}, and ${substitute} couldn’t take over: ${error}`,
    way: result.way ?? inIntegrations(toolId),
  }
}

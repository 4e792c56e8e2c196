// What a turn's failure says when another agent had to do it: what keeps the first one away is what the user can mend, or wait
// for. Every further try names the same.

import { formatReset } from '../../common/times'
import { toolName } from '../../common/tools'
import { NOBODY_ELSE } from '../../common/who-can'
import { providerPlan } from '../connectors/ollama/turns'
import { inIntegrations } from '../core/result'
import { runsOn } from './products'
import type { AgentTurnResult } from './turn'

export function withCause(result: AgentTurnResult): AgentTurnResult {
  const { error, code, model, insteadOf, via } = result
  if (error === null || code === 'canceled' || !insteadOf) return result
  const { toolId, why, until } = insteadOf
  const name = toolName(toolId)
  if (why === 'over_limit') {
    // Codex goes on with the platform's models, and is noted down as OpenCode: `runsOn` would name that.
    const isCodex = toolId === 'chatgpt' && via === 'same_agent'
    const substitute = isCodex ? 'the Plovin Platform' : runsOn(result, providerPlan().primary)
    const limitEnd = until ? ` until ${formatReset(until)}` : ''
    return {
      ...result,
      error: `${name} is over its usage limit${limitEnd}, and ${substitute} couldn’t take over: ${error}`,
      way: result.way ?? inIntegrations(toolId),
    }
  }
  // An agent that has begun isn't kept away by what it is missing: its own error says what went wrong.
  if (model) return result
  const state = why === 'not_installed' ? 'installed' : 'connected'
  const cause = `${name} isn’t ${state}, and ${NOBODY_ELSE}: connect it in Integrations.`
  return { ...result, error: `${cause} (${error})`, way: inIntegrations(toolId) }
}

// One turn of OpenCode, on the models of the Plovin Platform or of the user's Ollama. Where the first provider can't run it,
// the next one takes over.

import type { ModelProvider } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import { providerPlan } from '../../connectors/ollama/turns'
import type { Env } from '../../core/platform'
import { OS } from '../../core/platform'
import { which } from '../../core/process'
import { newFailure } from '../../core/result'
import { showNotes } from '../notes'
import { notInstalled } from '../program/endings'
import { refuseOutsideInstructions } from '../program/instructions'
import { failedTurn, type TurnOptions, type TurnResult } from '../turn'
import { repositoryPlugins } from './plugins'
import { type ProviderResult, runOnProvider } from './provider-turn'

export const openCodeAvailable = (env: Env): Promise<string | null> => which('opencode', env)

export async function runOpenCodeTurn(options: TurnOptions): Promise<TurnResult> {
  const bin = await openCodeAvailable(options.env)
  if (!bin) {
    const message = `OpenCode isn’t installed on ${OS.thisDevice}. Set it up in Integrations (it runs on your Plovin Platform models).`
    return failedTurn(notInstalled(message, 'opencode'), options)
  }
  const plugins = await repositoryPlugins(options.cwd)
  if (plugins) {
    const message = `OpenCode can’t work here: it would run the plugins that the repository brings (${plugins}) on ${OS.thisDevice}. Take them out of the repository, or use another agent.`
    return failedTurn(newFailure('error', message), options)
  }
  const refused = refuseOutsideInstructions('OpenCode', options)
  if (refused) return refused

  // Only the platform serves a model that the turn asks for by name.
  const order: readonly ModelProvider[] = options.model ? ['plovin_platform'] : providerPlan().order
  let firstFailure: TurnResult | null = null
  for (const [index, provider] of order.entries()) {
    const { providerFailure, ...result }: ProviderResult = await runOnProvider(bin, options, provider)
    const nextProvider = order[index + 1]
    const wasStopped = options.signal?.aborted || result.code === 'canceled'
    const mayHandOver = !result.ok && providerFailure && !wasStopped
    if (!mayHandOver || !nextProvider) {
      return firstFailure && !result.ok ? bothFailed(firstFailure, result, provider) : result
    }

    firstFailure ??= result
    const line = `${TOOL_NAMES[provider]} couldn’t run this turn (${result.error}) — continuing on ${TOOL_NAMES[nextProvider]}.`
    console.log(`[plovin] ${line}`)
    showNotes([line], options)
  }
  return failedTurn(newFailure('error', 'No provider could run this OpenCode turn.'), options)
}

/** The first failure counts, because it tells what the user has to mend. The last one is added to its message. */
function bothFailed(firstFailure: TurnResult, lastResult: TurnResult, provider: ModelProvider): TurnResult {
  const durationMs = firstFailure.durationMs + lastResult.durationMs
  if (lastResult.code === 'canceled') return { ...lastResult, durationMs }
  const error = `${firstFailure.error} — ${TOOL_NAMES[provider]} couldn’t take over: ${lastResult.error}`
  return { ...firstFailure, error, way: firstFailure.way ?? lastResult.way, durationMs }
}

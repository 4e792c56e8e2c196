// Claude Code on the models of the Plovin Platform, through its gateway, in place of the user's own subscription.

import type { Env } from '../../core/platform'
import { remember } from '../../core/process'
import { anthropicOrigin, effectiveModel, forgetGatewayKey, gatewayKey } from '../../session'
import { plovinClaudeModel } from '../products'
import { failedTurn, type TurnOptions, type TurnResult } from '../turn'
import { runClaudeTurn } from './run'

/** Variables that would lead past the gateway. */
const OTHER_PROVIDERS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_CUSTOM_HEADERS',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_VERTEX',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_MANTLE',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
]

const MODEL_VARIABLES = [
  'ANTHROPIC_MODEL',
  ...['MODEL', 'OPUS_MODEL', 'SONNET_MODEL', 'HAIKU_MODEL', 'FABLE_MODEL'].map(
    kind => `ANTHROPIC_DEFAULT_${kind}`,
  ),
]

/** Claude Code takes a blank variable for one that isn't set. */
const platformEnv = (token: string, model: string): Env => ({
  ...Object.fromEntries(OTHER_PROVIDERS.map(name => [name, ''])),
  ANTHROPIC_BASE_URL: anthropicOrigin(),
  ANTHROPIC_AUTH_TOKEN: token,
  ...Object.fromEntries(MODEL_VARIABLES.map(name => [name, model])),
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
})

export async function runClaudePlovinTurn(options: TurnOptions): Promise<TurnResult> {
  const { sessionId } = options
  const effective = options.model ? null : await effectiveModel()
  if (effective && !effective.ok) return failedTurn(effective.error, { sessionId })
  const model = options.model ?? effective!.data.model

  /** When the key is refused, it may only be an old one. So the turn is tried once more, with a key that is fetched anew. */
  const attempt = async ({ refresh }: { refresh: boolean }): Promise<TurnResult> => {
    const key = await gatewayKey({ refresh })
    if (!key.ok) return failedTurn(key.error, { sessionId })
    remember('PLOVIN_API_TOKEN', key.data)
    const turn = await runClaudeTurn({
      ...options,
      // In the environment they would stand below the user's own settings, and the key would go to another server.
      settings: { env: platformEnv(key.data, model) },
      model,
    })
    const result = { ...turn, model: plovinClaudeModel(model) }
    if (refresh || result.code !== 'refused') return result
    forgetGatewayKey()
    return attempt({ refresh: true })
  }
  return attempt({ refresh: false })
}

/** What OpenCode runs on just now, in the words that the page begins with. */

import type { ModelProvider, OllamaAccess } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import type { PlovinModels } from '../../../main/integrations/answers'

const inProse = (provider: ModelProvider) =>
  provider === 'plovin_platform' ? 'the Plovin Platform' : 'Ollama'

const otherThan = (provider: ModelProvider): ModelProvider =>
  provider === 'ollama' ? 'plovin_platform' : 'ollama'

/** Before Ollama is set up, what its connector says of an order counts for nothing. */
const planOf = (ollama: OllamaAccess | null): Pick<OllamaAccess, 'primary' | 'fallback'> =>
  ollama?.saved ? ollama : { primary: 'plovin_platform', fallback: false }

export interface OpencodeSummary {
  /** Null: neither can take a turn. */
  provider: ModelProvider | null
  model: string | null
  title: string
  detail: string
  /** Whose money the turns cost, where that is known. */
  credits: 'plovin' | 'none' | 'unknown' | null
  fallback: string
  /** The first provider can't, so the other one has the turns. */
  standIn: boolean
}

export function opencodeSummary(
  platform: PlovinModels | null,
  ollama: OllamaAccess | null,
  thisDevice: string,
): OpencodeSummary {
  const plan = planOf(ollama)
  const other = otherThan(plan.primary)
  const fallback = plan.fallback ? `Falls back to ${TOOL_NAMES[other]}` : 'No fallback'
  const reason = reasonAgainst(plan.primary, platform, ollama)
  const { provider, model } = platform?.opencode ?? resolve(plan, platform, ollama)
  if (!model) {
    // A fallback to what isn't set up would be the next dead end.
    const way = !ollama?.saved
      ? 'Set up Ollama below, or connect Claude Code, Codex or Gemini CLI in Integrations: they bring their own models.'
      : plan.fallback
        ? `${TOOL_NAMES[other]} can’t stand in either. Claude Code, Codex and Gemini CLI, in Integrations, bring their own models.`
        : `Turn on the fallback to ${inProse(other)} to keep stages running.`
    return {
      provider: null,
      model: null,
      credits: null,
      standIn: false,
      fallback,
      title: 'No provider can take OpenCode’s turns',
      detail: [reason, way].filter(Boolean).join(' '),
    }
  }
  const standIn = provider !== plan.primary
  const where = whereOf(provider, ollama, thisDevice)
  const because = reason ? ` (${reason.replace(/\.$/, '')})` : ''
  return {
    provider,
    model: model.replace(/^ollama\//, ''),
    title: `OpenCode runs on ${inProse(provider)}`,
    detail: standIn
      ? `${TOOL_NAMES[plan.primary]} can’t take turns now${because}, so they run on ${inProse(provider)} until it can. ${where}`
      : where,
    credits: provider === 'plovin_platform' ? 'plovin' : ollama?.local ? 'none' : 'unknown',
    fallback,
    standIn,
  }
}

/** As the main process does, for as long as it hasn't answered. */
function resolve(
  { primary, fallback }: ReturnType<typeof planOf>,
  platform: PlovinModels | null,
  ollama: OllamaAccess | null,
) {
  const usable: Record<ModelProvider, string | null> = {
    plovin_platform: platform && !platform.refusal ? platform.effective : null,
    ollama: ollama?.saved && ollama.reachable ? ollama.effective : null,
  }
  const order = fallback ? [primary, otherThan(primary)] : [primary]
  const provider = order.find(each => usable[each]) ?? primary
  return { provider, model: usable[provider] }
}

const reasonAgainst = (provider: ModelProvider, platform: PlovinModels | null, ollama: OllamaAccess | null) =>
  (provider === 'ollama' ? ollama?.error : (platform?.refusal?.message ?? platform?.error)) || null

function whereOf(provider: ModelProvider, ollama: OllamaAccess | null, thisDevice: string) {
  if (provider === 'plovin_platform') return 'With your Plovin credits.'
  const place = ollama?.local ? thisDevice : (ollama?.url ?? 'your Ollama server')
  return `On ${place}, without Plovin credits.`
}

/** Says at the top of the page which provider and model OpenCode runs on at the moment, and why. */
import type { ModelProvider, OllamaAccess } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import type { PlovinModels } from '../../../main/integrations/answers'

/** The provider's name within a sentence. */
const inProse = (provider: ModelProvider) =>
  provider === 'plovin_platform' ? 'the Plovin Platform' : 'Ollama'

const otherThan = (provider: ModelProvider): ModelProvider =>
  provider === 'ollama' ? 'plovin_platform' : 'ollama'

/** Which provider comes first, and whether the other one stands in. */
type Plan = Pick<OllamaAccess, 'primary' | 'fallback'>

/** Until Ollama is set up, there is only the Plovin Platform, whatever was chosen before. */
const planOf = (ollama: OllamaAccess | null): Plan =>
  ollama?.saved ? ollama : { primary: 'plovin_platform', fallback: false }

export interface OpencodeSummary {
  /** Null: neither provider can take a turn. */
  provider: ModelProvider | null
  model: string | null
  title: string
  detail: string
  /** What turns cost. Unknown for an Ollama server on another machine, which may ask for a price of its own; null without a provider. */
  credits: 'plovin' | 'none' | 'unknown' | null
  fallback: string
  /** The chosen provider can't take turns, so they run on the other one. */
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
  const reason = whyNot(plan.primary, platform, ollama)
  const { provider, model } = platform?.opencode ?? guessProvider(plan, platform, ollama)
  if (!model) {
    return {
      provider: null,
      model: null,
      credits: null,
      standIn: false,
      fallback,
      title: 'No provider can take OpenCode’s turns',
      detail: [reason, wayOut(plan, ollama)].filter(Boolean).join(' '),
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
    credits: creditsOf(provider, ollama),
    fallback,
    standIn,
  }
}

/** What the user can do when neither provider can take turns. */
function wayOut({ primary, fallback }: Plan, ollama: OllamaAccess | null): string {
  const other = otherThan(primary)
  if (!ollama?.saved) {
    return 'Set up Ollama below, or connect Claude Code, Codex or Gemini CLI in Integrations: they bring their own models.'
  }
  if (fallback) {
    return `${TOOL_NAMES[other]} can’t stand in either. Claude Code, Codex and Gemini CLI, in Integrations, bring their own models.`
  }
  return `Turn on the fallback to ${inProse(other)} to keep stages running.`
}

function creditsOf(provider: ModelProvider, ollama: OllamaAccess | null) {
  if (provider === 'plovin_platform') return 'plovin'
  return ollama?.local ? 'none' : 'unknown'
}

/** Works out the provider and model as the main process does, until it has answered itself. */
function guessProvider(
  { primary, fallback }: Plan,
  platform: PlovinModels | null,
  ollama: OllamaAccess | null,
) {
  const modelOf: Record<ModelProvider, string | null> = {
    plovin_platform: platform && !platform.refusal ? platform.effective : null,
    ollama: ollama?.saved && ollama.reachable ? ollama.effective : null,
  }
  const order = fallback ? [primary, otherThan(primary)] : [primary]
  const provider = order.find(each => modelOf[each]) ?? primary
  return { provider, model: modelOf[provider] }
}

/** Why a provider can't take turns. Null if nothing is known against it. */
const whyNot = (provider: ModelProvider, platform: PlovinModels | null, ollama: OllamaAccess | null) =>
  (provider === 'ollama' ? ollama?.error : (platform?.refusal?.message ?? platform?.error)) || null

function whereOf(provider: ModelProvider, ollama: OllamaAccess | null, thisDevice: string) {
  if (provider === 'plovin_platform') return 'With your Plovin credits.'
  const place = ollama?.local ? thisDevice : (ollama?.url ?? 'your Ollama server')
  return `On ${place}, without Plovin credits.`
}

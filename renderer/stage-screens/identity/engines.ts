/** Who designs the identity, and how the screen speaks of them. */
import type { IdentityTask, Stage03View } from '../../../main/stages/design/identity/records'
import { stageTools } from '../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { usable } from '../../ui/format'
import { useStageAgent } from '../common'

type Engine = Stage03View['engine']

export interface Engines {
  /** Whom the next run is expected to use. */
  next: Engine
  /** Who has worked on the newest run, or is at work. */
  current: Engine
}

const NAMES: Record<Engine, string> = {
  chatgpt: 'ChatGPT',
  opencode: 'OpenCode',
  claude_code: 'Claude Code',
}
export const engineName = (engine: Engine) => NAMES[engine]

type Ran = Pick<Stage03View, 'run' | 'engine' | 'engineRun'>

export function identityEngines({ run, engine, engineRun }: Ran, tools: readonly string[]): Engines {
  const next = (['chatgpt', 'opencode'] as const).find(each => tools.includes(each)) ?? 'claude_code'
  return { next, current: run && engineRun === run.number ? engine : next }
}

export function useIdentityEngines(state: Stage03View): Engines {
  const agent = useStageAgent()
  const statuses = useToolStatuses()
  const tools = stageTools(state.stage, statuses, agent.id)
  // Where nobody else can draw, ChatGPT does, whomever the pipeline names.
  const draws =
    (state.noImages || state.engine === 'chatgpt') && statuses !== null && usable(statuses.get('chatgpt'))
  return identityEngines(state, draws ? ['chatgpt'] : tools)
}

export const GENERATE_LABEL: Record<IdentityTask, string> = {
  directions: 'Generate directions',
  complete: 'Complete my brand',
  as_is: 'Use my brand',
}

export const regenerateLabel = ({ kit }: Pick<Stage03View, 'kit'>) =>
  kit?.logo ? 'Regenerate' : 'Regenerate direction'

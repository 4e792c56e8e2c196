/** Who designs the identity, and how the screen speaks of them. */
import {
  awaitedAgent,
  type Lack,
  type ToolHere,
  type ToolsHere,
  type WhoCan,
  whoCan,
} from '../../../common/who-can'
import type { IdentityTask, Stage03View } from '../../../main/stages/design/identity/records'
import { useToolsHere } from '../common'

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

type LatestRun = Pick<Stage03View, 'run' | 'engine' | 'engineRun'>

/** The view’s `engine` has worked on the run `engineRun`. A newer run that hasn’t got as far is expected to use the next one. */
export const identityEngines = ({ run, engine, engineRun }: LatestRun, next: Engine): Engines => ({
  next,
  current: run && engineRun === run.number ? engine : next,
})

/** Who works on the identity, and what is missing here for a run with this task. */
export function useIdentityEngines(
  state: Stage03View,
  task: IdentityTask,
): Engines & { lacks: readonly Lack[] } {
  const tools = toolsAfterRefusal(useToolsHere(), state)
  const { agent, lacks } = whoCan({ ...state.stage, hasLogo: task !== 'directions' }, tools)
  return {
    ...identityEngines(state, engineOf(agent, tools)),
    // A complete brand is only written down, which needs nobody.
    lacks: task === 'as_is' ? [] : lacks,
  }
}

function engineOf(agent: WhoCan['agent'], tools: ToolsHere): Engine {
  if (agent === 'chatgpt') return 'chatgpt'
  return agent && awaitedAgent(agent, tools) === 'opencode' ? 'opencode' : 'claude_code'
}

/**
 * The tools of this computer. After a run was refused because nobody could draw, the platform counts as one without images until
 * it says itself whether it has any.
 */
function toolsAfterRefusal(toolsHere: ToolsHere | null, { noImages }: Stage03View): ToolsHere {
  const platform = toolsHere?.get('plovin_platform')
  if (!noImages || platform?.models?.images !== undefined) return toolsHere ?? new Map()
  return new Map<string, ToolHere>([
    // A tool of which nothing is known counts as ready. But ChatGPT could have drawn, so it wasn’t.
    ...(toolsHere ?? [['chatgpt', { status: 'disconnected' }]]),
    ['plovin_platform', { status: null, ...platform, models: { images: false } }],
  ])
}

export const GENERATE_LABEL: Record<IdentityTask, string> = {
  directions: 'Generate directions',
  complete: 'Complete my brand',
  as_is: 'Use my brand',
}

export const regenerateLabel = ({ kit }: Pick<Stage03View, 'kit'>) =>
  kit?.logo ? 'Regenerate' : 'Regenerate direction'

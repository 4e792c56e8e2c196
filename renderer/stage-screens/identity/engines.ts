/** Who designs the identity, and how the screen speaks of them. */
import { type Lack, type ToolHere, type ToolsHere, whoCan } from '../../../common/who-can'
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

type Ran = Pick<Stage03View, 'run' | 'engine' | 'engineRun'>

export const identityEngines = ({ run, engine, engineRun }: Ran, next: Engine): Engines => ({
  next,
  current: run && engineRun === run.number ? engine : next,
})

/** With what is missing for a run that would do this. */
export function useIdentityEngines(
  state: Stage03View,
  task: IdentityTask,
): Engines & { lacks: readonly Lack[] } {
  const here = useToolsHere()
  const { agent, lacks } = whoCan(
    { ...state.stage, hasLogo: task !== 'directions' },
    toolsAfterRefusal(here, state),
  )
  const next = agent === 'chatgpt' ? agent : agent?.engine === 'opencode' ? 'opencode' : 'claude_code'
  return { ...identityEngines(state, next), lacks: task === 'as_is' ? [] : lacks }
}

/** A run was refused because nobody could draw: that holds until more is known. */
function toolsAfterRefusal(here: ToolsHere | null, { noImages }: Stage03View): ToolsHere {
  const platform = here?.get('plovin_platform')
  if (!noImages || platform?.models?.images !== undefined) return here ?? new Map()
  return new Map<string, ToolHere>([
    ...(here ?? [['chatgpt', { status: 'disconnected' }]]),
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

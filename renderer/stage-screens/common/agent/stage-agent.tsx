/** Which coding agent, on which model, everything on a stage's screen names. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { type Lack, type StageAsked, type ToolsHere, whoCan } from '../../../../common/who-can'
import { stageAgent } from '../../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../../projects/pipeline/stages/tool-statuses'
import { useApi } from '../../../ui/data'
import { STAGE_AGENTS, type StageAgent, sessionAgent } from './agents'

const AgentContext = createContext<StageAgent>(STAGE_AGENTS.claude_code)
const HereContext = createContext<ToolsHere | null>(null)

export const useStageAgent = () => useContext(AgentContext)

/** What is missing here for the stage’s work; nothing while that isn’t known, or without a stage. */
export function useLacks(stage: StageAsked | null): readonly Lack[] {
  const here = useContext(HereContext)
  return stage && here ? whoCan(stage, here).lacks : []
}

/** Null while it isn’t known how they stand on this computer. */
export const useHere = () => useContext(HereContext)

/** Whether logos can be drawn without ChatGPT; as long as nobody knows, they can. */
export const usePlatformDraws = (): boolean => useHere()?.get('plovin_platform')?.models?.images !== false

/** The agent that the stage runs when it is started now. */
export function StageAgentProvider({ tools, children }: { tools: readonly string[]; children: ReactNode }) {
  const here = useToolStatuses()
  const id = stageAgent(tools, here)
  const model = usePlovinModel(id === 'opencode')
  const agent = useMemo(() => ({ ...STAGE_AGENTS[id], model }), [id, model])
  return (
    <HereContext value={here}>
      <AgentContext value={agent}>{children}</AgentContext>
    </HereContext>
  )
}

/** The agent that produced what is shown, whichever the stage would run now. */
export function SessionAgentProvider({ model, children }: { model: string | null; children: ReactNode }) {
  const own = useStageAgent()
  const agent = useMemo(() => sessionAgent(own, model), [own, model])
  return <AgentContext value={agent}>{children}</AgentContext>
}

/** The model that OpenCode runs on; null until it is known, and while it isn't wanted. */
const usePlovinModel = (wanted: boolean): string | null =>
  useApi('integrations.plovinModels', wanted && (() => window.plovin!.integrations.plovinModels())).data
    ?.opencode.model ?? null

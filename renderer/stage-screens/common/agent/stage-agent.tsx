/** Which coding agent, on which model, everything on a stage's screen names. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { type Lack, type StageAsked, type ToolsHere, whoCan } from '../../../../common/who-can'
import { stageAgent } from '../../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../../projects/pipeline/stages/tool-statuses'
import { useApi } from '../../../ui/data'
import { STAGE_AGENTS, type StageAgent, sessionAgent } from './agents'

const AgentContext = createContext<StageAgent>(STAGE_AGENTS.claude_code)
const ToolsHereContext = createContext<ToolsHere | null>(null)

export const useStageAgent = () => useContext(AgentContext)

/** What is missing on this computer for the stage’s work. Empty also while that isn’t known, and without a stage. */
export function useLacks(stage: StageAsked | null): readonly Lack[] {
  const tools = useContext(ToolsHereContext)
  return stage && tools ? whoCan(stage, tools).lacks : []
}

/** The tools as they stand on this computer. Null while that isn’t known. */
export const useToolsHere = () => useContext(ToolsHereContext)

/** Whether logos can be drawn without ChatGPT. True also while that isn't known. */
export const usePlatformDraws = (): boolean =>
  useToolsHere()?.get('plovin_platform')?.models?.images !== false

/** Names the agent that the stage would run if it were started now. */
export function StageAgentProvider({ tools, children }: { tools: readonly string[]; children: ReactNode }) {
  const toolsHere = useToolStatuses()
  const id = stageAgent(tools, toolsHere)
  const model = usePlovinModel(id === 'opencode')
  const agent = useMemo(() => ({ ...STAGE_AGENTS[id], model }), [id, model])
  return (
    <ToolsHereContext value={toolsHere}>
      <AgentContext value={agent}>{children}</AgentContext>
    </ToolsHereContext>
  )
}

/** Names the agent that has produced what is shown, even if the stage would run another one now. */
export function SessionAgentProvider({ model, children }: { model: string | null; children: ReactNode }) {
  const agentNow = useStageAgent()
  const agent = useMemo(() => sessionAgent(agentNow, model), [agentNow, model])
  return <AgentContext value={agent}>{children}</AgentContext>
}

/** The model that OpenCode runs on. Null until it is known, and while nobody needs to know. */
const usePlovinModel = (isWanted: boolean): string | null =>
  useApi('integrations.plovinModels', isWanted && (() => window.plovin!.integrations.plovinModels())).data
    ?.opencode.model ?? null

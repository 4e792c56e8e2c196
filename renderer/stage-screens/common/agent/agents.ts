/** The coding agents as the stage screens name them, and what a run's record tells of its model. */
import { type AgentEngine, engineOfModel } from '../../../../main/core/bridge/agent-labels'

export interface StageAgent {
  id: AgentEngine
  /** What sentences call it, as "Claude". */
  name: string
  /** What tooltips and labels call it, as "Claude Code". */
  product: string
  /** Null while the model isn't known, or is the agent's own choice. */
  model: string | null
}

export const STAGE_AGENTS: Record<AgentEngine, StageAgent> = {
  claude_code: { id: 'claude_code', name: 'Claude', product: 'Claude Code', model: null },
  opencode: { id: 'opencode', name: 'OpenCode', product: 'OpenCode', model: null },
  gemini: { id: 'gemini', name: 'Gemini', product: 'Gemini CLI', model: null },
}

/** How a run's record names a model begins with the agent that it ran in. */
const HARNESS_MODEL = /^(?:OpenCode|Claude Code|ChatGPT|Gemini) · /

/** "Claude Code · claude-sonnet[1m]" → "claude-sonnet" */
export const modelName = (label: string) => label.replace(HARNESS_MODEL, '').replace(/\s*\[.*\]$/, '')

/**
 * The model to name on the screen: while an agent works, that of its session (`lastModel`), else the one that the stage's agent
 * would run on. Null: nobody knows.
 */
export function stageModel(agent: StageAgent, lastModel: string | null, isWorking: boolean): string | null {
  if (lastModel && isWorking) return modelName(lastModel)
  if (agent.id === 'opencode' && agent.model) return agent.model
  return lastModel && engineOfModel(lastModel) === agent.id ? modelName(lastModel) : null
}

/** What is said in the place of a model that isn't known. */
export const defaultModelLabel = ({ id, product }: StageAgent) =>
  id === 'opencode' ? 'Plovin Platform default' : `${product}’s default`

/** The agent that a run with this model was made by. Where that is the stage's own, it is `stageAgent` itself. */
export function sessionAgent(stageAgent: StageAgent, model: string | null): StageAgent {
  const id = model ? engineOfModel(model) : stageAgent.id
  if (id === stageAgent.id) return stageAgent
  return { ...STAGE_AGENTS[id], model: id === 'claude_code' ? null : modelName(model!) }
}

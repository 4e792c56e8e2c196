/** The coding agents as the stage screens name them, and what a run's record tells of its model. */
import { type AgentEngine, engineOfModel } from '../../../../main/core/bridge/agent-labels'

export interface StageAgent {
  id: AgentEngine
  /** In sentences. */
  name: string
  /** In tooltips and labels. */
  product: string
  model: string | null
}

export const STAGE_AGENTS: Record<AgentEngine, StageAgent> = {
  claude_code: { id: 'claude_code', name: 'Claude', product: 'Claude Code', model: null },
  opencode: { id: 'opencode', name: 'OpenCode', product: 'OpenCode', model: null },
  gemini: { id: 'gemini', name: 'Gemini', product: 'Gemini CLI', model: null },
}

const HARNESS_MODEL = /^(?:OpenCode|Claude Code|ChatGPT|Gemini) · /

/** "Claude Code · claude-sonnet[1m]" → "claude-sonnet" */
export const modelName = (label: string) => label.replace(HARNESS_MODEL, '').replace(/\s*\[.*\]$/, '')

/** The model to name: that of the session at work, else the one that the agent would run on. */
export function stageModel(agent: StageAgent, last: string | null, working: boolean): string | null {
  if (last && working) return modelName(last)
  if (agent.id === 'opencode' && agent.model) return agent.model
  return last && engineOfModel(last) === agent.id ? modelName(last) : null
}

/** In the place of a model that isn't known. */
export const defaultModelLabel = ({ id, product }: StageAgent) =>
  id === 'opencode' ? 'Plovin Platform default' : `${product}’s default`

/** The agent behind a run, with the stage's own in its place while they are the same. */
export function sessionAgent(own: StageAgent, model: string | null): StageAgent {
  const id = model ? engineOfModel(model) : own.id
  if (id === own.id) return own
  return { ...STAGE_AGENTS[id], model: id === 'claude_code' ? null : modelName(model!) }
}

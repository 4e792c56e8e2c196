// What people are told that the coding agents and the models behind them are called.

import type { ModelProvider } from '../../common/connections'
import { TOOL_NAMES } from '../../common/tools'
import type { AgentEngine, AgentPick } from '../../common/who-can'

/**
 * Keyed by engine, so a new engine doesn't compile until it has a name here and in AGENT_PRODUCT.
 */
export const AGENT_NAME: Readonly<Record<AgentEngine, string>> = {
  claude_code: 'Claude',
  opencode: 'OpenCode',
  gemini: 'Gemini',
}

export const AGENT_PRODUCT: Readonly<Record<AgentEngine, string>> = {
  claude_code: 'Claude Code',
  opencode: 'OpenCode',
  gemini: 'Gemini CLI',
}

/** The subscriptions that can reach a usage limit. */
export type LimitedProduct = 'claude_code' | 'chatgpt' | 'gemini'

/**
 * Both prefixes are used for writing a model's name and for recognising it later. Names stored
 * with an old prefix would no longer be recognised after a change.
 */
const PLOVIN_CLAUDE_MODEL = 'Claude Code · '
const GEMINI_MODEL = 'Gemini · '

export const plovinClaudeModel = (model: string): string => PLOVIN_CLAUDE_MODEL + model
export const geminiModel = (model: string): string => GEMINI_MODEL + model
/**
 * Gives "OpenCode · ollama/llama" for a model "llama" on Ollama, and "OpenCode · llama" on the
 * platform.
 */
export const openCodeModel = (provider: ModelProvider, model: string): string =>
  `OpenCode · ${provider === 'ollama' ? 'ollama/' : ''}${model}`

/**
 * Compares the whole prefix with its dot, so a bare "Claude Code" doesn't match. Null and
 * undefined give false.
 */
export const isPlovinClaudeModel = (model: string | null | undefined): boolean =>
  model?.startsWith(PLOVIN_CLAUDE_MODEL) ?? false
export const isGeminiModel = (model: string | null | undefined): boolean =>
  model?.startsWith(GEMINI_MODEL) ?? false

/** "OpenCode on Ollama models" */
export function runsOn({ engine, plovin }: AgentPick, primary: ModelProvider): string {
  if (engine === 'opencode') return `OpenCode on ${TOOL_NAMES[primary]} models`
  return AGENT_PRODUCT[engine] + (plovin ? ' on Plovin Platform models' : '')
}

// What the records of a run tell of the agent behind it, for the screens and the main process alike.

import type { AgentEngine } from '../../../common/who-can'

export type { AgentEngine }

/** The agent behind a model, by the model's label on the screens, as "OpenCode · qwen3". */
export function engineOfModel(label: string | null): AgentEngine {
  if (label?.startsWith('OpenCode · ')) return 'opencode'
  if (label?.startsWith('Gemini · ')) return 'gemini'
  return 'claude_code'
}

export const isOpenCodeSession = (id: string | null): boolean => id?.startsWith('ses_') ?? false

// What the records of a run tell of the agent behind it, for the screens and the main process alike.

import type { AgentEngine } from '../../../common/who-can'

export type { AgentEngine }

/** The agent behind a model as people are shown it: "OpenCode · qwen3". */
export function engineOfModel(label: string | null): AgentEngine {
  if (label?.startsWith('OpenCode · ')) return 'opencode'
  return label?.startsWith('Gemini · ') ? 'gemini' : 'claude_code'
}

export const isOpenCodeSession = (id: string | null): boolean => id?.startsWith('ses_') ?? false

// The tools that are programs on the user's machine.

import type { ToolAdapter } from '../tool-adapter'
import { claudeCode } from './claude-code'
import { codex } from './codex'
import { gemini } from './gemini'
import { opencode } from './opencode'
import { playwright } from './playwright/adapter'
import { semgrep } from './semgrep'
import { vask } from './vask/adapter'

const ADAPTERS: ReadonlyMap<string, ToolAdapter> = new Map(
  [codex, claudeCode, vask, playwright, semgrep, opencode, gemini].map(adapter => [adapter.toolId, adapter]),
)

export const adapterFor = (toolId: string): ToolAdapter | undefined => ADAPTERS.get(toolId)

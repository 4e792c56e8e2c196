// The tools that are programs on the user's machine.

import type { ProgramId } from '../../../common/tools'
import type { ToolAdapter } from '../tool-adapter'
import { claudeCode } from './claude-code'
import { codex } from './codex'
import { gemini } from './gemini'
import { opencode } from './opencode'
import { playwright } from './playwright/adapter'
import { semgrep } from './semgrep'
import { vask } from './vask/adapter'

/**
 * The Record type has the compiler demand an adapter for each ProgramId. The keys needn't match
 * the adapters' names: `chatgpt` is served by `codex`.
 */
const ADAPTERS: Record<ProgramId, ToolAdapter> = {
  chatgpt: codex,
  vask,
  claude_code: claudeCode,
  opencode,
  semgrep,
  playwright,
  gemini,
}

/**
 * In a Map, an id such as "constructor" finds nothing, where a plain object would return an
 * inherited member.
 */
const BY_TOOL = new Map<string, ToolAdapter>(Object.entries(ADAPTERS))

export const adapterFor = (toolId: string): ToolAdapter | undefined => BY_TOOL.get(toolId)

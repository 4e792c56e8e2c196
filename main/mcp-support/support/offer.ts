// Which tools a session offers: those of the catalog that are sound, and of these what is switched on.

import { logSupport } from './activity'
import { supportTools } from './catalog'
import { isRecord, type SupportGroups, type ToolDescriptor } from './protocol'
import type { SupportTool } from './tool'
import { TOOL_NAME } from './tools/arguments'

/** A catalog that fails offers none. */
export function offeredTools(): SupportTool[] {
  try {
    const names = new Set<string>()
    return supportTools().filter(({ name, run, inputSchema }) => {
      const isSound = TOOL_NAME.test(name) && typeof run === 'function' && isRecord(inputSchema)
      if (!isSound || inputSchema.type !== 'object' || names.has(name)) return false
      names.add(name)
      return true
    })
  } catch (error) {
    logSupport(`catalog failed: ${error instanceof Error ? error.message : error}`, 'warn')
    return []
  }
}

export const namesOf = (tools: readonly SupportTool[]): string => tools.map(({ name }) => name).join()

export const descriptorsOf = (tools: readonly SupportTool[], groups: SupportGroups): ToolDescriptor[] =>
  tools
    .filter(({ group }) => groups[group])
    .map(({ name, group, description, inputSchema }) => ({ name, group, description, inputSchema }))

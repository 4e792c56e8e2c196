/** The tools that the application knows, as the screens need them. */
import { type ConnectionType, TOOLS, type Tool } from '../../../common/tools'
import { OS } from '../../ui/format/platform'

/** Which panel sets the tool up: `cli` for a program on this computer, `mcp` for a service to connect to. */
export type ToolSetup = 'cli' | 'mcp'

interface ToolCatalogEntry {
  id: string
  name: string
  purpose: string
  connectionType: ConnectionType
  /** Ascending; empty for the tools that notify, which no stage calls. */
  stagesUsed: readonly number[]
  /** Null: the application can't set this tool up yet. */
  setup: ToolSetup | null
  /** The coding agent that runs the coding stages when no other is connected. */
  fallback?: boolean
  /** Serves models to another tool, and isn't called by stages itself. */
  provider?: boolean
}

const RECORDS = Object.entries<Tool>(TOOLS)

export const TOOL_CATALOG: readonly ToolCatalogEntry[] = RECORDS.map(([id, tool]) => ({
  id,
  name: tool.name,
  purpose: tool.purpose.replace('{thisDevice}', OS.thisDevice),
  connectionType: tool.connectionType,
  stagesUsed: tool.stages,
  setup: setupOf(tool),
  fallback: id === 'opencode',
  provider: id === 'ollama',
}))

function setupOf(tool: Tool): ToolSetup | null {
  if (tool.program) return 'cli'
  return tool.service ? 'mcp' : null
}

const BY_ID = new Map(TOOL_CATALOG.map(tool => [tool.id, tool]))

export const catalogTool = (id: string): ToolCatalogEntry | undefined => BY_ID.get(id)

/** By tool id, that part of the records which have it. */
const partOfEach = <Part extends 'program' | 'service'>(part: Part): Partial<Record<string, Tool[Part]>> =>
  Object.fromEntries(RECORDS.flatMap(([id, tool]) => (tool[part] ? [[id, tool[part]]] : [])))

/** What the setup of the programs needs to know, by tool id. */
export const LOCAL_CLI = partOfEach('program')

/** What the setup of the services needs to know, by tool id. */
export const MCP_TOOL = partOfEach('service')

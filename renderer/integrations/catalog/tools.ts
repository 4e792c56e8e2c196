/** The tools' records as the screens read them. */
import { type ConnectionType, TOOLS, type Tool } from '../../../common/tools'
import { OS } from '../../ui/format/platform'

/** Which panel sets the tool up: a program on this machine, or a server to connect to. */
export type ToolSetup = 'cli' | 'mcp'

interface ToolCatalogEntry {
  id: string
  name: string
  purpose: string
  connectionType: ConnectionType
  /** Ascending; empty for the tools that notify, which no stage calls. */
  stagesUsed: readonly number[]
  /** None: can't be set up yet. */
  setup: ToolSetup | null
  /** The coding agent that runs the coding stages when no other is connected. */
  fallback?: boolean
  /** Serves models to another tool. */
  provider?: boolean
}

const RECORDS = Object.entries<Tool>(TOOLS)

export const TOOL_CATALOG: readonly ToolCatalogEntry[] = RECORDS.map(([id, tool]) => ({
  id,
  name: tool.name,
  purpose: tool.purpose.replace('{thisDevice}', OS.thisDevice),
  connectionType: tool.connectionType,
  stagesUsed: tool.stages,
  setup: tool.program ? 'cli' : tool.service ? 'mcp' : null,
  fallback: id === 'opencode',
  provider: id === 'ollama',
}))

const BY_ID = new Map(TOOL_CATALOG.map(tool => [tool.id, tool]))

export const catalogTool = (id: string): ToolCatalogEntry | undefined => BY_ID.get(id)

const partOfEach = <Part extends 'program' | 'service'>(part: Part): Partial<Record<string, Tool[Part]>> =>
  Object.fromEntries(RECORDS.flatMap(([id, tool]) => (tool[part] ? [[id, tool[part]]] : [])))

/** What is said of the tools that are programs, and of those that are services. */
export const LOCAL_CLI = partOfEach('program')
export const MCP_TOOL = partOfEach('service')

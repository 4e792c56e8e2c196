/** What is said about tools: their states, how they are reached, which stages use them. */

import type { ConnectionType, IntegrationStatus } from '../../../main/integrations/records'
import type { IntegrationsSummary, UrgentTool } from '../../../main/session/records'
import { pad2 } from '../../ui/format/numbers'
import { OS } from '../../ui/format/platform'
import { capitalized } from '../../ui/format/text'
import { catalogTool, TOOL_CATALOG } from './tools'

type StatusTone = 'success' | 'warning' | 'danger' | 'neutral'

export const STATUS_META: Record<IntegrationStatus, { label: string; tone: StatusTone }> = {
  connected: { label: 'Connected', tone: 'success' },
  token_expiring: { label: 'Token expiring', tone: 'warning' },
  unreachable: { label: 'Unreachable', tone: 'danger' },
  disconnected: { label: 'Not connected', tone: 'neutral' },
}

export const CONNECTION_LABEL: Record<ConnectionType, string> = {
  terminal: 'Terminal',
  mcp: 'MCP',
  cli: 'CLI',
  api: 'API',
  smtp: 'SMTP',
  ssh: 'SSH',
}

/** How many tools are connected, out of all that there are. */
export const toolCount = (summary: Pick<IntegrationsSummary, 'connected'> | null | undefined) =>
  summary ? { connected: summary.connected, total: TOOL_CATALOG.length } : null

/** The service's most urgent problem, with the tool named as it is named everywhere else. */
export function urgentText({ toolId, message, trouble }: Omit<UrgentTool, 'status'>): string {
  const tool = catalogTool(toolId)
  return tool ? `${tool.name} ${trouble}` : message
}

export const integrationPath = (toolId?: string | null) =>
  toolId ? `/integrations?tool=${encodeURIComponent(toolId)}` : '/integrations'

/** What is said of tools that no stage has to wait for, by tool id. */
const DISPENSABLE: Readonly<Record<string, string>> = {
  chatgpt:
    'Without ChatGPT, another agent designs the visual identity, and the Plovin Platform draws the logos.',
  pen_dev: `Stage 04 draws in Pen.dev as soon as it’s installed on ${OS.thisDevice}, connected or not.`,
  figma: 'Only a stage that imports its screens from Figma needs it.',
}

/** What is said of tools that stages can use, or do without, while they aren't connected. */
const USED_UNCONNECTED: Readonly<Record<string, string>> = {
  ...DISPENSABLE,
  docker: `Stages deploy to the remote host, also while Docker on ${OS.thisDevice} isn’t connected.`,
  playwright: `Stages use it as soon as it’s installed on ${OS.thisDevice}, connected or not.`,
}

/**
 * What happens to the stages that call a tool which is out of order. `when` ends the sentence for stages that can't
 * start without it, as "the connection is restored".
 */
export const withoutTool = (
  { toolId, stagesUsed }: { toolId: string; stagesUsed: readonly number[] },
  when: string,
): string => DISPENSABLE[toolId] ?? `${capitalized(stagesProse(stagesUsed))} can’t start until ${when}.`

/**
 * What happens to the stages that call a tool which isn't connected: they run, but can't use it. `until` ends the
 * sentence, as "it's connected again".
 */
export const unusedTool = (
  { toolId, stagesUsed }: { toolId: string; stagesUsed: readonly number[] },
  until: string,
): string =>
  USED_UNCONNECTED[toolId] ?? `${capitalized(stagesProse(stagesUsed))} can’t use it until ${until}.`

/** Whether stages need the tool to be connected. */
export const isNeeded = (toolId: string): boolean => !(toolId in USED_UNCONNECTED)

/** For sentences: "stages 01, 02 and 05". */
export function stagesProse(stages: readonly number[]): string {
  const numbers = stages.map(pad2)
  const last = numbers.pop()
  if (!last) return 'every stage'
  return numbers.length ? `stages ${numbers.join(', ')} and ${last}` : `stage ${last}`
}

/** For a table: "01–07", "06 · 08 · 10". */
export function stagesCell(stages: readonly number[]): string {
  if (stages.length === 0) return 'All stages'

  const ranges: number[][] = []
  for (const stage of [...new Set(stages)].sort((a, b) => a - b)) {
    const lastRange = ranges.at(-1)
    if (lastRange?.at(-1) === stage - 1) lastRange.push(stage)
    else ranges.push([stage])
  }

  return ranges
    .flatMap(range => (range.length < 3 ? range.map(pad2) : `${pad2(range[0]!)}–${pad2(range.at(-1)!)}`))
    .join(' · ')
}

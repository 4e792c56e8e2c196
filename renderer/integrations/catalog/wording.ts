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

export const toolCount = (summary: Pick<IntegrationsSummary, 'connected'> | null | undefined) =>
  summary ? { connected: summary.connected, total: TOOL_CATALOG.length } : null

/** Older services tell the trouble only behind the tool’s name. */
const TROUBLE = / ((?:is unreachable|token expires in \d+d|token expired|token is expiring))$/

/** The service's most urgent problem, with the tool named as it is named everywhere else. */
export function urgentText({ toolId, message, trouble }: Omit<UrgentTool, 'status'>): string {
  const tool = catalogTool(toolId)
  const told = trouble ?? TROUBLE.exec(message)?.[1]
  return tool && told ? `${tool.name} ${told}` : message
}

export const integrationPath = (toolId?: string | null) =>
  toolId ? `/integrations?tool=${encodeURIComponent(toolId)}` : '/integrations'

const WITHOUT: Readonly<Record<string, string>> = {
  chatgpt:
    'Without ChatGPT, another agent designs the visual identity, and the Plovin Platform draws the logos.',
  pen_dev: `Stage 04 draws in Pen.dev as soon as it’s installed on ${OS.thisDevice}, connected or not.`,
  figma: 'Only a stage that imports its screens from Figma needs it.',
}

/** What stages use without a connection, too. */
const UNCONNECTED: Readonly<Record<string, string>> = {
  ...WITHOUT,
  docker: `Stages deploy to the remote host, also while Docker on ${OS.thisDevice} isn’t connected.`,
  playwright: `Stages use it as soon as it’s installed on ${OS.thisDevice}, connected or not.`,
}

/** What becomes of the stages that call a tool; `when` ends the sentence of those that can’t start without it. */
export const withoutTool = (
  { toolId, stagesUsed }: { toolId: string; stagesUsed: readonly number[] },
  when: string,
): string => WITHOUT[toolId] ?? `${capitalized(stagesProse(stagesUsed))} can’t start until ${when}.`

/** Nothing waits for a tool that was never connected, or no longer is. */
export const unusedTool = (
  { toolId, stagesUsed }: { toolId: string; stagesUsed: readonly number[] },
  until: string,
): string => UNCONNECTED[toolId] ?? `${capitalized(stagesProse(stagesUsed))} can’t use it until ${until}.`

/** Whether stages wait for the tool. */
export const isNeeded = (toolId: string): boolean => !(toolId in UNCONNECTED)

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
  const runs: number[][] = []
  for (const stage of [...new Set(stages)].sort((a, b) => a - b)) {
    const run = runs.at(-1)
    if (run?.at(-1) === stage - 1) run.push(stage)
    else runs.push([stage])
  }
  return runs
    .flatMap(run => (run.length < 3 ? run.map(pad2) : `${pad2(run[0]!)}–${pad2(run.at(-1)!)}`))
    .join(' · ')
}

/** The catalog joined with what the workspace has connected: a row for every tool, in groups. */
import { makes, STAGE_KINDS, type StageKind } from '../../../common/stage-kinds'
import type { IntegrationRecord, ListedIntegration } from '../../../main/integrations/records'
import { TOOL_GROUPS } from './groups'
import { TOOL_CATALOG, type ToolSetup } from './tools'

export interface IntegrationRow
  extends Pick<
    IntegrationRecord,
    'toolId' | 'name' | 'connectionType' | 'status' | 'tokenExpiry' | 'lastUsedAt' | 'config' | 'recentCalls'
  > {
  purpose: string
  stagesUsed: readonly number[]
  /** Whether only deployments use it. */
  deploysOnly: boolean
  /** ISO time until which the subscription that this computer uses has reached its limit. */
  limitedUntil?: string
  setup: ToolSetup | null
  /** The coding agent that runs the coding stages when no other is connected. */
  fallback: boolean
  /** Serves models to another tool, and isn't called by stages itself. */
  provider: boolean
}

export const areDeployments = (kinds: readonly (StageKind | undefined)[]): boolean =>
  kinds.length > 0 && kinds.every(kind => kind && makes(kind, 'deployment'))

export function mergeIntegrations(records: readonly ListedIntegration[]): IntegrationRow[] {
  const byTool = new Map(records.map(record => [record.toolId, record]))
  return TOOL_CATALOG.map(({ id, fallback = false, provider = false, ...tool }) => {
    const record = byTool.get(id)
    const status = record?.status ?? 'disconnected'
    return {
      ...tool,
      toolId: id,
      deploysOnly: areDeployments(tool.stagesUsed.map(number => STAGE_KINDS[number - 1])),
      fallback,
      provider,
      status,
      connectionType: record && status !== 'disconnected' ? record.connectionType : tool.connectionType,
      tokenExpiry: record?.tokenExpiry ?? null,
      lastUsedAt: record?.lastUsedAt ?? null,
      config: record?.config ?? {},
      recentCalls: record?.recentCalls ?? [],
      limitedUntil: record?.here?.limitedUntil,
    }
  })
}

/** Connected, but of no use until its subscription's usage limit ends. */
export const isOverLimit = ({ status, limitedUntil }: IntegrationRow): boolean =>
  status === 'connected' && limitedUntil !== undefined

export interface IntegrationGroup {
  label: string
  rows: IntegrationRow[]
  /** Like `total`, it counts the whole group, also the tools that the filter hides. */
  connected: number
  /** How many tools can be connected, or are. */
  total: number
}

/** Tools without a setup are coming soon, but the workspace may have one connected from elsewhere. */
const canBeConnected = ({ setup, status }: IntegrationRow) => setup !== null || status !== 'disconnected'

/** The rows under their headings. Headings without a row that `shows` accepts are left out. */
export function groupRows(
  rows: readonly IntegrationRow[],
  shows: (row: IntegrationRow) => boolean = () => true,
): IntegrationGroup[] {
  const byTool = new Map(rows.map(row => [row.toolId, row]))
  const grouped = new Set(TOOL_GROUPS.flatMap(group => group.tools))
  const ungroupedIds = rows.map(row => row.toolId).filter(id => !grouped.has(id))

  return [...TOOL_GROUPS, { label: 'Other', tools: ungroupedIds }]
    .map(({ label, tools }) => {
      const rowsOfGroup = tools.flatMap(id => byTool.get(id) ?? [])
      return {
        label,
        rows: rowsOfGroup.filter(shows),
        connected: rowsOfGroup.filter(row => row.status === 'connected').length,
        total: rowsOfGroup.filter(canBeConnected).length,
      }
    })
    .filter(group => group.rows.length > 0)
}

const MINUTE = 60_000

/** "5m ago", "3h ago", "400d ago"; times to come are "just now". */
export function shortAgo(time: string | null | undefined, now = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(time ?? '')) / MINUTE)
  if (Number.isNaN(minutes)) return '—'
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`

  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

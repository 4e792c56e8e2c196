/** The catalog joined with what the workspace has connected: a row for every tool, in groups. */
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
  /** Of this computer's own subscription. */
  limitedUntil?: string
  setup: ToolSetup | null
  fallback: boolean
  provider: boolean
}

export function mergeIntegrations(records: readonly ListedIntegration[]): IntegrationRow[] {
  const byTool = new Map(records.map(record => [record.toolId, record]))
  return TOOL_CATALOG.map(({ id, fallback = false, provider = false, ...tool }) => {
    const record = byTool.get(id)
    const status = record?.status ?? 'disconnected'
    return {
      ...tool,
      toolId: id,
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

export interface IntegrationGroup {
  label: string
  rows: IntegrationRow[]
  /** Both count all tools of the group that can be connected, whatever the filter shows. */
  connected: number
  total: number
}

/** The others are coming soon. */
const canBeConnected = ({ setup, status }: IntegrationRow) => setup !== null || status !== 'disconnected'

export function groupRows(
  rows: readonly IntegrationRow[],
  shows: (row: IntegrationRow) => boolean = () => true,
): IntegrationGroup[] {
  const byTool = new Map(rows.map(row => [row.toolId, row]))
  const grouped = new Set(TOOL_GROUPS.flatMap(group => group.tools))
  const other = rows.map(row => row.toolId).filter(id => !grouped.has(id))
  return [...TOOL_GROUPS, { label: 'Other', tools: other }]
    .map(({ label, tools }) => {
      const all = tools.flatMap(id => byTool.get(id) ?? [])
      const connected = all.filter(row => row.status === 'connected').length
      return { label, rows: all.filter(shows), connected, total: all.filter(canBeConnected).length }
    })
    .filter(group => group.rows.length > 0)
}

const MINUTE = 60_000

/** "5m ago", "3h ago", "400d ago"; times to come are "just now". */
export function shortAgo(at: string | null | undefined, now = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(at ?? '')) / MINUTE)
  if (Number.isNaN(minutes)) return '—'
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

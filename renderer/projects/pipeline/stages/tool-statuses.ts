/** How the tools are doing, in the workspace and on this computer: for the labels of stages and for what holds them back. */
import { useEffect, useMemo } from 'react'
import { TOOLS } from '../../../../common/tools'
import type { ToolsHere } from '../../../../common/who-can'
import type { ListedIntegration } from '../../../../main/integrations/records'
import { STATUS_META, useIntegrationsChanged } from '../../../integrations/catalog'
import { useApi } from '../../../ui/data'
import { chipStatus, toolName } from '../../../ui/format'
import type { ToolStatuses } from './rules'
import type { Chip } from './stage-row'

const LONGEST_WAIT_MS = 24 * 60 * 60_000

/** Null until they are known. After that a failed refresh changes nothing. */
export function useToolStatuses(): ToolStatuses {
  const { data, reload } = useApi('integrations.list', () => window.plovin!.integrations.list())
  useIntegrationsChanged(reload)
  const tools = useMemo(() => data && toolsOf(data), [data])
  const [limitEnds] = [...(tools?.values() ?? [])].flatMap(({ limitedUntil }) => limitedUntil ?? []).sort()
  useEffect(() => {
    if (!limitEnds) return
    const wait = Math.min(Math.max(Date.parse(limitEnds) - Date.now(), 0), LONGEST_WAIT_MS)
    const timer = setTimeout(reload, wait + 1000)
    return () => clearTimeout(timer)
  }, [limitEnds, reload])
  return tools
}

/** What the workspace has no record of isn’t connected. */
export function toolsOf(records: readonly ListedIntegration[]): ToolsHere {
  const known = new Map(records.map(({ toolId, status, here }) => [toolId, { ...here, status }]))
  return new Map(Object.keys(TOOLS).map(id => [id, known.get(id) ?? { status: 'disconnected' }]))
}

export const chipsFor = (tools: readonly string[], statuses: ToolStatuses): Chip[] =>
  tools.map(tool => {
    const status = statuses?.get(tool)?.status
    const label = toolName(tool)
    return {
      label,
      status: chipStatus(status),
      title: `${label} · ${STATUS_META[status ?? 'disconnected'].label}`,
    }
  })

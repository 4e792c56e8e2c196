/** How the workspace’s tools are doing, for the labels of stages and for what holds them back. */
import { useMemo } from 'react'
import { STATUS_META, useIntegrationsChanged } from '../../../integrations/catalog'
import { useApi } from '../../../ui/data'
import { chipStatus, toolName } from '../../../ui/format'
import type { ToolStatuses } from './rules'
import type { Chip } from './stage-row'

/** Null until they are known. After that a failed refresh changes nothing. */
export function useToolStatuses(): ToolStatuses {
  const { data, reload } = useApi('integrations.list', () => window.plovin!.integrations.list())
  useIntegrationsChanged(reload)
  return useMemo(() => data && new Map(data.map(({ toolId, status }) => [toolId, status])), [data])
}

export const chipsFor = (tools: readonly string[], statuses: ToolStatuses): Chip[] =>
  tools.map(tool => {
    const status = statuses?.get(tool)
    const label = toolName(tool)
    return {
      label,
      status: chipStatus(status),
      title: `${label} · ${STATUS_META[status ?? 'disconnected'].label}`,
    }
  })

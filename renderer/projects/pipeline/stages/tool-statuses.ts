/** Whether each tool works, in the workspace and on this computer: stages show it, and can't begin without some tools. */
import { useEffect, useMemo } from 'react'
import { TOOLS } from '../../../../common/tools'
import type { ToolsHere } from '../../../../common/who-can'
import type { ListedIntegration } from '../../../../main/integrations/records'
import { STATUS_META, useIntegrationsChanged } from '../../../integrations/catalog'
import { useApi } from '../../../ui/data'
import { chipStatus, toolName } from '../../../ui/format'
import type { ToolStatuses } from './rules'
import type { Chip } from './stage-row'

/** Timers can't wait for longer than some weeks, so the wait for the end of a usage limit is cut into days. */
const LONGEST_WAIT_MS = 24 * 60 * 60_000

/** Null until they are known. When they can't be loaded again later, those known before stay. */
export function useToolStatuses(): ToolStatuses {
  const { data, reload } = useApi('integrations.list', () => window.plovin!.integrations.list())
  useIntegrationsChanged(reload)
  const tools = useMemo(() => data && toolsOf(data), [data])

  // A tool that has reached its usage limit works again when the limit ends, and nobody else tells.
  const limitEnds = [...(tools?.values() ?? [])].flatMap(({ limitedUntil }) => limitedUntil ?? [])
  const nextLimitEnd = limitEnds.sort()[0]
  useEffect(() => {
    if (!nextLimitEnd) return
    let timer: ReturnType<typeof setTimeout>
    const waitOn = () => {
      const timeLeft = Math.max(Date.parse(nextLimitEnd) - Date.now(), 0)
      timer =
        timeLeft > LONGEST_WAIT_MS ? setTimeout(waitOn, LONGEST_WAIT_MS) : setTimeout(reload, timeLeft + 1000)
    }
    waitOn()
    return () => clearTimeout(timer)
  }, [nextLimitEnd, reload])

  return tools
}

/** The state of every tool that there is. One that the workspace has no record of counts as disconnected. */
export function toolsOf(records: readonly ListedIntegration[]): ToolsHere {
  const recorded = new Map(records.map(({ toolId, status, here }) => [toolId, { ...here, status }]))
  return new Map(Object.keys(TOOLS).map(id => [id, recorded.get(id) ?? { status: 'disconnected' }]))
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

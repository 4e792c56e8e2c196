// Tells the screen whether the tools that the stage relies on work.

import { STEP_META } from '../../../deploy/steps/table'
import type { IntegrationRecord } from '../../../integrations/records'
import type { Stage08Memory } from '../memory'
import { type RouteTool, routeTools } from '../record/tools'
import type { Stage08View } from '../records'
import { andList, sinceText } from './words'

/** Names of the tools that steps use, by their ids. */
const TOOL_NAMES = new Map(Object.values(STEP_META).map(({ toolId, tool }) => [toolId, tool]))

export const integration = (record: Stage08Memory, toolId: string): IntegrationRecord | null =>
  record.integrations.find(each => each.toolId === toolId) ?? null

export const toolName = (record: Stage08Memory, toolId: string): string =>
  TOOL_NAMES.get(toolId) ?? integration(record, toolId)?.name ?? toolId

/** Whether this computer can use the tool. That is enough for the steps, even if the workspace hasn't connected it. */
const CAN_USE: Record<RouteTool, (record: Stage08Memory) => boolean> = {
  docker: ({ host }) => host !== null,
  nginx_proxy_manager: ({ facts }) => facts.proxyManager !== null,
  cloudflare: ({ facts }) => facts.cloudflare,
  playwright: ({ facts }) => facts.playwright,
  vercel: ({ facts }) => facts.vercel?.authorized === true,
  github_actions: ({ facts }) => facts.githubActions?.authorized === true,
}

export const toolsOf = (record: Stage08Memory): Stage08View['tools'] =>
  routeTools(record).map(toolId => {
    // A connection to GitHub includes GitHub Actions.
    const knownTool =
      integration(record, toolId) ?? (toolId === 'github_actions' ? integration(record, 'github') : null)
    const status = knownTool?.status ?? 'disconnected'
    return {
      toolId,
      name: toolName(record, toolId),
      status: status === 'disconnected' && CAN_USE[toolId](record) ? 'connected' : status,
      lastUsedAt: knownTool?.lastUsedAt ?? null,
      since: record.since[toolId] ?? null,
      tokenExpiry: knownTool?.tokenExpiry ?? null,
      optional: toolId === 'playwright',
    }
  })

/** Sentences on since when this tool has failed, and which others work: they help to find the cause. */
export function toolContext(record: Stage08Memory, toolId: string): string | null {
  const since = record.since[toolId]
  const healthy = toolsOf(record).filter(tool => tool.toolId !== toolId && tool.status === 'connected')
  const names = andList(healthy.map(({ name }) => name))
  const sentences = [
    since && `The same integration has been failing since ${sinceText(since)}.`,
    names && `${names} ${healthy.length === 1 ? 'is' : 'are'} healthy.`,
  ]
  return sentences.filter(Boolean).join(' ') || null
}

// How the tools stand that the stage relies on.

import { STEP_META } from '../../../deploy/steps/table'
import type { IntegrationRecord } from '../../../integrations/records'
import type { Stage08Memory } from '../memory'
import { routeTools } from '../record/tools'
import type { Stage08View } from '../records'
import { andList, sinceText } from './words'

const NAMES = new Map(Object.values(STEP_META).map(({ toolId, tool }) => [toolId, tool]))

export const integration = (record: Stage08Memory, toolId: string): IntegrationRecord | null =>
  record.integrations.find(each => each.toolId === toolId) ?? null

export const toolName = (record: Stage08Memory, toolId: string): string =>
  NAMES.get(toolId) ?? integration(record, toolId)?.name ?? toolId

/** The steps do with what this computer has, whether the workspace counts the tool among its own or not. */
const isGranted = ({ facts, host }: Stage08Memory, toolId: string): boolean =>
  (toolId === 'vercel' && facts.vercel?.authorized === true) ||
  (toolId === 'cloudflare' && facts.cloudflare) ||
  (toolId === 'playwright' && facts.playwright) ||
  (toolId === 'docker' && host !== null)

export const toolsOf = (record: Stage08Memory): Stage08View['tools'] =>
  routeTools(record).map(toolId => {
    // Who has connected GitHub has its workflows too.
    const known =
      integration(record, toolId) ?? (toolId === 'github_actions' ? integration(record, 'github') : null)
    const status = known?.status ?? 'disconnected'
    return {
      toolId,
      name: toolName(record, toolId),
      status: status === 'disconnected' && isGranted(record, toolId) ? 'connected' : status,
      lastUsedAt: known?.lastUsedAt ?? null,
      since: record.since[toolId] ?? null,
      tokenExpiry: known?.tokenExpiry ?? null,
      optional: toolId === 'playwright',
    }
  })

/** Whether it is this tool alone that fails. */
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

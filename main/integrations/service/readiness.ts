// Holds a stage back while a tool that it needs doesn't work.

import { attentionMessage, isForNotices, needsAttention } from '../../../common/tools'
import { fail, inIntegrations, type Result } from '../../core/result'
import type { Stage } from '../../session/records'
import type { IntegrationRecord } from '../records'
import { testConnection } from './connection-test'
import { list } from './list'

/** Null: the stage may start, also when the workspace can't be asked. */
export async function assertToolsReady(stage: Pick<Stage, 'tools'>): Promise<Result<never> | null> {
  let blocking = await toolsNeedingAttention(stage)
  if (blocking.length) {
    // The tools may answer again by now, or it is a colleague's token that ends.
    await Promise.all(blocking.map(({ toolId }) => testConnection(toolId)))
    blocking = await toolsNeedingAttention(stage)
  }
  const [first] = blocking
  const way = first && inIntegrations(first.toolId)
  return way ? fail('integration_unreachable', attentionMessage(blocking), { way }) : null
}

async function toolsNeedingAttention({ tools }: Pick<Stage, 'tools'>): Promise<IntegrationRecord[]> {
  const needed = tools.filter(tool => !isForNotices(tool))
  if (!needed.length) return []
  const records = await list().catch(() => null)
  if (!records?.ok || !Array.isArray(records.data)) return []
  return records.data.filter(({ toolId, status }) => needed.includes(toolId) && needsAttention(status))
}

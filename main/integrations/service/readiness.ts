// Holds a stage back while a tool that it needs doesn't work.

import { attentionMessage } from '../../../common/tools'
import { blockingTools, type StageAsked } from '../../../common/who-can'
import { fail, inIntegrations, type Result } from '../../core/result'
import { call } from '../../session'
import type { IntegrationRecord } from '../records'
import { testConnection } from './connection-test'

/** Null: the stage may start, also when the workspace can't be asked. */
export async function assertToolsReady(stage: StageAsked): Promise<Result<never> | null> {
  let blocking = await blockingNow(stage)
  if (blocking.length) {
    // The tools may answer again by now, or it is a colleague's token that ends.
    await Promise.all(blocking.map(({ toolId }) => testConnection(toolId)))
    blocking = await blockingNow(stage)
  }
  const [first] = blocking
  const way = first && inIntegrations(first.toolId)
  return way ? fail('integration_unreachable', attentionMessage(blocking), { way }) : null
}

async function blockingNow(stage: StageAsked) {
  if (!stage.tools.length) return []
  const listed = await call<IntegrationRecord[]>('GET', '/integrations')
  const records = listed.ok && Array.isArray(listed.data) ? listed.data : []
  return blockingTools(stage, id => records.find(({ toolId }) => toolId === id)?.status)
}

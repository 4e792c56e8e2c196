// Keeps a stage from starting while a tool that it needs doesn't work.

import { attentionMessage } from '../../../common/tools'
import { blockingTools, type StageAsked } from '../../../common/who-can'
import { fail, inIntegrations, type Result } from '../../core/result'
import { call } from '../../session'
import type { IntegrationRecord } from '../records'
import { testConnection } from './connection-test'

/** Null when the stage may start. It may as well when the services don't answer. */
export async function assertToolsReady(stage: StageAsked): Promise<Result<never> | null> {
  let blocking = await blockingNow(stage)
  if (blocking.length) {
    // The tools may work again by now. Or a colleague's test has noted down that their own token is about to end: the result with this
    // user's token takes its place.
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

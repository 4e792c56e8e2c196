// The tools that the workspace can use.

import type { Result } from '../core/result'
import type { IntegrationRecord } from '../integrations/records'
import { call } from '../session'

/** Null when the service doesn't say. No turn is held up by that. */
export async function connectedTools(): Promise<ReadonlySet<string> | null> {
  const answer = (await call('GET', '/integrations')) as Result<IntegrationRecord[]>
  if (!answer.ok || !Array.isArray(answer.data)) return null
  const usable = answer.data.filter(({ status }) => status === 'connected' || status === 'token_expiring')
  return new Set(usable.map(({ toolId }) => toolId))
}

// How the tools stand on this computer, for everybody who asks who can do something. It starts no program.

import type { IntegrationStatus } from '../../common/tools'
import type { ToolHere, ToolsHere } from '../../common/who-can'
import type { Env } from '../core/platform'
import { which } from '../core/process'
import type { Result } from '../core/result'
import type { IntegrationRecord } from '../integrations/records'
import { call } from '../session'
import { untilMs } from './limits/memory'
import { EXTERNAL_PRODUCT, type LimitedProduct } from './products'

const PROGRAMS = { claude_code: 'claude', opencode: 'opencode', gemini: 'gemini', chatgpt: 'codex' } as const

/** What an agent is chosen by. */
export async function agentsHere(env: Env): Promise<ToolsHere> {
  const [statuses, ...programs] = await Promise.all([
    workspaceStatuses(),
    ...Object.entries(PROGRAMS).map(
      async ([toolId, name]) => [toolId, (await which(name, env)) !== null] as const,
    ),
  ])
  const installed = new Map<string, boolean>(programs)
  const ids = new Set([...(statuses?.keys() ?? []), ...installed.keys(), ...Object.keys(EXTERNAL_PRODUCT)])
  return new Map([...ids].map(toolId => [toolId, toolHere(toolId)]))

  function toolHere(toolId: string): ToolHere {
    const until = untilMs(toolId as LimitedProduct)
    return {
      status: statuses && (statuses.get(toolId) ?? 'disconnected'),
      ...(installed.has(toolId) && { installed: installed.get(toolId) }),
      ...(until !== null && { limitedUntil: new Date(until).toISOString() }),
    }
  }
}

/** Null when the service doesn't say. No turn is held up by that. */
export async function workspaceStatuses(): Promise<ReadonlyMap<string, IntegrationStatus> | null> {
  const answer = (await call('GET', '/integrations')) as Result<IntegrationRecord[]>
  if (!answer.ok || !Array.isArray(answer.data)) return null
  return new Map(answer.data.map(({ toolId, status }) => [toolId, status]))
}

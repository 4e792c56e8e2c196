// Lists the tools that a deployment relies on, and finds out since when one of them hasn't answered.

import type { DeployRoute } from '../../../deploy/records'
import { listChecks } from '../../../integrations'
import type { ConnectionCheck } from '../../../integrations/records'
import { stageRoute } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'

/** What a deployment to the user's own Docker host needs. */
const DOCKER_TOOLS = ['docker', 'nginx_proxy_manager', 'cloudflare', 'playwright'] as const
/** What a hosting service can do without. */
const OPTIONAL_TOOLS = ['cloudflare', 'playwright'] as const
export type RouteTool = DeployRoute | (typeof DOCKER_TOOLS)[number]

/** How many of a tool's latest connection checks are looked at. */
const CHECKS_READ = 10

/**
 * Ids of the tools. A hosting service publishes the address itself, so beside its own tool only those count that the stage's
 * settings name.
 */
export function routeTools(record: Pick<Stage08Memory, 'stage'>): RouteTool[] {
  const route = stageRoute(record)
  if (route === 'docker') return [...DOCKER_TOOLS]
  return [route, ...OPTIONAL_TOOLS.filter(tool => record.stage.tools.includes(tool))]
}

export const reliesOn = (record: Pick<Stage08Memory, 'stage'>, toolId: string): boolean =>
  routeTools(record).some(tool => tool === toolId)

/**
 * By the tool's id: when its connection checks began to fail, as far as its latest ones tell. Only tools that are unreachable now are in
 * it.
 */
export async function readSince(record: Stage08Memory): Promise<Record<string, string>> {
  const unreachable = record.integrations.filter(
    ({ toolId, status }) => status === 'unreachable' && reliesOn(record, toolId),
  )
  const entries = await Promise.all(
    unreachable.map(async ({ toolId }) => {
      const checks = await listChecks(toolId, CHECKS_READ)
      const since = checks.ok && failingSince(checks.data)
      return since ? [[toolId, since]] : []
    }),
  )
  return Object.fromEntries(entries.flat())
}

/** When the oldest check failed after which none has passed. The newest check comes first. */
function failingSince(checks: readonly ConnectionCheck[]): string | null {
  const lastPassed = checks.findIndex(({ ok }) => ok)
  const failures = lastPassed < 0 ? checks : checks.slice(0, lastPassed)
  return failures.at(-1)?.at ?? null
}

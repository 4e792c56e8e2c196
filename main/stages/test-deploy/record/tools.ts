// The tools that a deployment relies on, and since when one of them hasn't answered.

import { listChecks } from '../../../integrations'
import type { ConnectionCheck } from '../../../integrations/records'
import { stageRoute } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'

const ON_HOST = ['docker', 'nginx_proxy_manager', 'cloudflare', 'playwright']
const CHECKS = 10

export function routeTools(record: Pick<Stage08Memory, 'stage'>): string[] {
  const route = stageRoute(record)
  if (route === 'docker') return ON_HOST
  return [route, ...['cloudflare', 'playwright'].filter(tool => record.stage.tools.includes(tool))]
}

export async function readSince(record: Stage08Memory): Promise<Record<string, string>> {
  const away = record.integrations.filter(
    ({ toolId, status }) => status === 'unreachable' && routeTools(record).includes(toolId),
  )
  const all = await Promise.all(
    away.map(async ({ toolId }) => {
      const checks = await listChecks(toolId, CHECKS)
      const since = checks.ok && failingSince(checks.data)
      return since ? [[toolId, since]] : []
    }),
  )
  return Object.fromEntries(all.flat())
}

/** The newest check comes first. */
function failingSince(checks: readonly ConnectionCheck[]): string | null {
  const passed = checks.findIndex(({ ok }) => ok)
  return checks[(passed < 0 ? checks.length : passed) - 1]?.at ?? null
}

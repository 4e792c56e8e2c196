// Whether the live version runs steadily, as its container tells: one may pass its release and die an hour later.

import { shellQuoted } from '../../../../core/process'
import type { HostContext } from '../../../../deploy/host/containers'
import { onHost } from '../../../../deploy/host/on-host'

const FORMAT =
  '{{.State.Status}}|{{if .State.Health}}{{.State.Health.Status}}{{end}}|{{.RestartCount}}|{{.State.StartedAt}}'
/** One that has been up for so long since has recovered. */
const STEADY_MS = 10 * 60_000

/** Null: it is healthy. Undefined: nobody can tell. */
export async function troubleOf(context: HostContext, container: string): Promise<string | null | undefined> {
  const inspect = `docker inspect --format ${shellQuoted(FORMAT)} ${shellQuoted(container)}; date -u +%FT%TZ`
  const { stdout } = await onHost(context, inspect, { echo: false })
  const [state = '', now = ''] = stdout.trim().split('\n').slice(-2)
  return troubleIn(state, now)
}

/** Both times are the host's. */
export function troubleIn(state: string, now: string): string | null | undefined {
  const [status, health, restarts, startedAt = ''] = state.split('|')
  if (!startedAt) return undefined
  if (health === 'unhealthy') return 'its health check fails'
  const times = `it has restarted ${Number(restarts) === 1 ? 'once' : `${restarts} times`}`
  if (status === 'restarting') return `${times}, and isn’t up now`
  const upMs = Date.parse(now) - Date.parse(startedAt)
  return Number(restarts) > 0 && upMs < STEADY_MS ? `${times}, the last time a moment ago` : null
}

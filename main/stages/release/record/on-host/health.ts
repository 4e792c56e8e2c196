// Asks the live version's container whether it runs steadily: a version may pass its release and break down an hour later.

import { shellQuoted } from '../../../../core/process'
import type { HostContext } from '../../../../deploy/host/containers'
import { onHost } from '../../../../deploy/host/on-host'

const FORMAT =
  '{{.State.Status}}|{{if .State.Health}}{{.State.Health.Status}}{{end}}|{{.RestartCount}}|{{.State.StartedAt}}'
/** A container that has restarted and been up for so long since counts as recovered. */
const STEADY_MS = 10 * 60_000

/** What is wrong with a container, as "its health check fails". Null: it is healthy. Undefined: nobody can tell. */
export async function troubleOf(context: HostContext, container: string): Promise<string | null | undefined> {
  const inspect = `docker inspect --format ${shellQuoted(FORMAT)} ${shellQuoted(container)}; date -u +%FT%TZ`
  const { stdout } = await onHost(context, inspect, { echo: false })
  const [state = '', hostTime = ''] = stdout.trim().split('\n').slice(-2)
  return troubleIn(state, hostTime)
}

/** `state` is what FORMAT gives. `hostTime` is the host's clock, by which `state` gives its time, too. */
export function troubleIn(state: string, hostTime: string): string | null | undefined {
  const [status, health, restarts, startedAt = ''] = state.split('|')
  if (!startedAt) return undefined
  if (health === 'unhealthy') return 'its health check fails'
  const times = Number(restarts) === 1 ? 'once' : `${restarts} times`
  const restartText = `it has restarted ${times}`
  if (status === 'restarting') return `${restartText}, and isn’t up now`
  const upMs = Date.parse(hostTime) - Date.parse(startedAt)
  return Number(restarts) > 0 && upMs < STEADY_MS ? `${restartText}, the last time a moment ago` : null
}

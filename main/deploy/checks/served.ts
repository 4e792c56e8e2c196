// Whether visitors are with the new version already. The proxy takes over a target some time after it has confirmed it, and for a
// moment its old processes and the new ones answer in turn.

import { setTimeout as wait } from 'node:timers/promises'
import { MARK, readProxyLogin } from '../../connectors'
import type { DeployPlan } from '../steps/records'
import { probeThroughProxy } from './through-proxy'

const PAUSE_MS = 250
/** Old processes have ended by then. */
const IN_A_ROW = 3

/** Whether it has come to be so, and stays. Null: nobody can tell. */
export async function settled(
  ask: () => Promise<boolean | null>,
  { signal, patienceMs }: { signal?: AbortSignal; patienceMs: number },
): Promise<boolean | null> {
  const end = performance.now() + patienceMs
  for (let count = 0; ; ) {
    const is = await ask()
    if (is === null || signal?.aborted) return null
    count = is ? count + 1 : 0
    if (count === IN_A_ROW) return true
    if (!is && performance.now() > end) return false
    await wait(PAUSE_MS, undefined, { signal }).catch(() => {})
  }
}

const SWITCH_MS = 8000

/** Whether the proxy itself leads to the new version, and to nothing else any more. Null: it can't be asked from here. */
export async function isServed(plan: DeployPlan, signal?: AbortSignal): Promise<boolean | null> {
  const isNew = async () => {
    const told = await markAtProxy(plan, signal)
    return told === undefined || !plan.mark ? null : told === plan.mark
  }
  return settled(isNew, { signal, patienceMs: SWITCH_MS })
}

/** Whether the proxy asks strangers who they are. Null: it can't be asked from here. */
export async function asksForPassword(place: Place, signal?: AbortSignal): Promise<boolean | null> {
  const probe = await probeProxy(place, '/', signal)
  return probe?.kind === 'reached' ? isRefused(probe.status) : null
}

/** What an access list answers. The product may answer it too. */
export const isRefused = (status: number | null): boolean => status === 401 || status === 403

/** What the proxy itself tells of where it leads the name: null for nothing. Undefined: it can't be asked from here. */
export async function markAtProxy(place: Place, signal?: AbortSignal): Promise<string | null | undefined> {
  const probe = await probeProxy(place, MARK.path, signal)
  if (!probe || probe.kind === 'unknown') return undefined
  const told = probe.kind === 'reached' && probe.headers[MARK.header]
  return typeof told === 'string' ? told : null
}

type Place = Pick<DeployPlan, 'hostname' | 'tls'>

async function probeProxy({ hostname, tls }: Place, path: string, signal?: AbortSignal) {
  const login = await readProxyLogin()
  const options = { tls: Boolean(tls), path, signal }
  return login && probeThroughProxy(new URL(login.url).hostname, hostname, options)
}

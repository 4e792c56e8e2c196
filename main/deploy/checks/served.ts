// Whether visitors get to the new version already. The proxy confirms a new target before it really leads there, and then its old
// processes and its new ones answer in turn for a moment.

import { setTimeout as wait } from 'node:timers/promises'
import { MARK, readProxyLogin } from '../../connectors'
import type { DeployPlan } from '../steps/records'
import { probeThroughProxy } from './through-proxy'

const PAUSE_MS = 250
/** After so many equal answers in a row, the proxy's old processes have ended. */
const IN_A_ROW = 3

/** Waits until `ask` answers true several times in a row. False: it doesn't within that time. Null: nobody can tell, or it was stopped. */
export async function becomesSteady(
  ask: () => Promise<boolean | null>,
  { signal, patienceMs }: { signal?: AbortSignal; patienceMs: number },
): Promise<boolean | null> {
  const deadline = performance.now() + patienceMs
  let timesInARow = 0
  for (;;) {
    const answer = await ask()
    if (answer === null || signal?.aborted) return null
    timesInARow = answer ? timesInARow + 1 : 0
    if (timesInARow === IN_A_ROW) return true
    if (!answer && performance.now() > deadline) return false
    await wait(PAUSE_MS, undefined, { signal }).catch(() => {})
  }
}

/** How long the proxy may take until it leads to a new target. */
const SWITCH_MS = 8000

/**
 * Whether the proxy itself leads to the new version, and to nothing else any more. Null: it can't be asked from here, the plan has no mark
 * to know the version by, or the deployment was stopped.
 */
export async function hasSwitched(plan: DeployPlan, signal?: AbortSignal): Promise<boolean | null> {
  const isNew = async () => {
    const mark = await markAtProxy(plan, signal)
    return mark === undefined || !plan.mark ? null : mark === plan.mark
  }
  return becomesSteady(isNew, { signal, patienceMs: SWITCH_MS })
}

/** Whether the proxy asks strangers who they are. Null: it can't be asked from here. */
export async function asksForPassword(address: Address, signal?: AbortSignal): Promise<boolean | null> {
  const probe = await probeProxy(address, '/', signal)
  return probe?.kind === 'reached' ? isRefused(probe.status) : null
}

/** Whether an access list of the proxy may have answered. The product may answer with such a status, too. */
export const isRefused = (status: number | null): boolean => status === 401 || status === 403

/**
 * The mark of the version that the proxy leads the address to. Null: it has none, so another target answers. Undefined: the proxy
 * can't be asked from here.
 */
export async function markAtProxy(
  address: Address,
  signal?: AbortSignal,
): Promise<string | null | undefined> {
  const probe = await probeProxy(address, MARK.path, signal)
  if (!probe || probe.kind === 'unknown') return undefined
  const mark = probe.kind === 'reached' && probe.headers[MARK.header]
  return typeof mark === 'string' ? mark : null
}

type Address = Pick<DeployPlan, 'hostname' | 'tls'>

async function probeProxy({ hostname, tls }: Address, path: string, signal?: AbortSignal) {
  const login = await readProxyLogin()
  const options = { tls: Boolean(tls), path, signal }
  return login && probeThroughProxy(new URL(login.url).hostname, hostname, options)
}

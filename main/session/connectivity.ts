// The one belief of this process on whether the services can be reached. It comes from how requests fare, from the
// system's own network state and from a probe, which goes on while the services are away.

import type { ConnectivityState } from '../core/bridge/connectivity'
import { ConnectivityChannels } from '../core/bridge/connectivity'
import { handle, push } from '../core/bridge/handlers'
import { config, isLoopback } from '../core/config'
import { shell } from '../core/shell'
import { within } from '../core/time-limit'
import { watchRequests } from './reachability'

const PROBE_TIMEOUT_MS = 6000
const NETWORK_POLL_MS = 3000
/** The waits before the next probe while offline; the last one repeats. */
const BACKOFF_MS = [5000, 10_000, 20_000, 30_000]

let state: ConnectivityState = { online: true, since: Date.now(), nextCheckAt: null, checking: false }
let failures = 0
let retry: NodeJS.Timeout | undefined
let probing: Promise<ConnectivityState> | null = null

export const getState = (): ConnectivityState => state

export function startMonitor(): void {
  watchRequests(heard)
  let before = hasNetwork()
  if (!before) settle(false)
  setInterval(() => {
    const now = hasNetwork()
    if (now === before) return
    before = now
    if (now) void check()
    else settle(false)
  }, NETWORK_POLL_MS).unref()
  shell().power.on('resume', () => void check())
}

export function registerConnectivityHandlers(): void {
  handle(ConnectivityChannels.get, getState)
  handle(ConnectivityChannels.check, check)
}

/** Whoever asks while a probe runs gets its outcome. */
export function check(): Promise<ConnectivityState> {
  probing ??= probeAndSettle().finally(() => {
    probing = null
  })
  return probing
}

async function probeAndSettle(): Promise<ConnectivityState> {
  publish({ checking: true })
  settle(hasNetwork() && (await isAnswered(config().healthUrl)))
  return state
}

/** Services on this computer need no network: somebody on a train goes on working. */
const hasNetwork = () => isLoopback(config().healthUrl) || shell().system.isOnline()

/** Any answer will do, also a refusal. */
async function isAnswered(url: string): Promise<boolean> {
  try {
    const signal = within(PROBE_TIMEOUT_MS)
    const response = await fetch(url, { headers: { 'cache-control': 'no-cache' }, signal })
    await response.body?.cancel().catch(() => {})
    return true
  } catch {
    return false
  }
}

function heard(outcome: 'answered' | 'no_answer'): void {
  if (outcome === 'answered' && !state.online && !probing) settle(true)
  if (outcome === 'no_answer' && state.online) void check()
}

function settle(online: boolean): void {
  clearTimeout(retry)
  const now = Date.now()
  const since = state.online === online ? state.since : now
  if (online) {
    failures = 0
    publish({ online, silentServer: null, since, nextCheckAt: null, checking: false })
    return
  }
  const wait = BACKOFF_MS[Math.min(failures++, BACKOFF_MS.length - 1)]!
  retry = setTimeout(check, wait).unref()
  const silentServer = hasNetwork() ? new URL(config().healthUrl).host : null
  publish({ online, silentServer, since, nextCheckAt: now + wait, checking: false })
}

function publish(change: Partial<ConnectivityState>): void {
  state = { ...state, ...change }
  push(ConnectivityChannels.changed, state)
}

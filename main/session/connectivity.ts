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
/** How long to wait before each new probe while offline. The last wait repeats. */
const BACKOFF_MS = [5000, 10_000, 20_000, 30_000]

let state: ConnectivityState = { online: true, since: Date.now(), nextCheckAt: null, checking: false }
let failures = 0
let retryTimer: NodeJS.Timeout | undefined
let probing: Promise<ConnectivityState> | null = null

export const getState = (): ConnectivityState => state

export function startMonitor(): void {
  watchRequests(noteRequest)
  let hadNetwork = hasNetwork()
  if (!hadNetwork) settle(false)
  setInterval(() => {
    const isConnected = hasNetwork()
    if (isConnected === hadNetwork) return
    hadNetwork = isConnected
    if (isConnected) void check()
    else settle(false)
  }, NETWORK_POLL_MS).unref()
  shell().power.on('resume', () => void check())
}

export function registerConnectivityHandlers(): void {
  handle(ConnectivityChannels.get, getState)
  handle(ConnectivityChannels.check, check)
}

/** Asks the services now. Whoever calls this while a probe runs gets the outcome of that one. */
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

/** Whether anything answers, be it with a refusal. */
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

function noteRequest(outcome: 'answered' | 'no_answer'): void {
  if (outcome === 'answered' && !state.online && !probing) settle(true)
  if (outcome === 'no_answer' && state.online) void check()
}

/** Decides that the services can be reached, or that they can't: then they are asked again after a while. */
function settle(online: boolean): void {
  clearTimeout(retryTimer)
  const now = Date.now()
  const since = state.online === online ? state.since : now
  if (online) {
    failures = 0
    publish({ online, silentServer: null, since, nextCheckAt: null, checking: false })
    return
  }
  const waitMs = BACKOFF_MS[Math.min(failures, BACKOFF_MS.length - 1)]!
  failures++
  retryTimer = setTimeout(check, waitMs).unref()
  const silentServer = hasNetwork() ? new URL(config().healthUrl).host : null
  publish({ online, silentServer, since, nextCheckAt: now + waitMs, checking: false })
}

function publish(change: Partial<ConnectivityState>): void {
  state = { ...state, ...change }
  push(ConnectivityChannels.changed, state)
}

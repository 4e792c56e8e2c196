// Tells the others in the workspace where the user is and whether they are at the machine: each change at once, and the
// same again every minute, so that who went without a word is known to have gone.

import { LONGEST } from '../../../common/limits'
import { MOST_STAGES } from '../../../common/pipelines'
import { isId } from '../../core/ids'
import { shell } from '../../core/shell'
import { inTime } from '../../core/time-limit'
import { call, isMissingRoute } from '../../session'
import type { PresenceReport, PresenceStatus } from '../records'

const HEARTBEAT_MS = 60_000
/** The service doesn't know of presence: it is asked again much later. */
const UNSUPPORTED_BACKOFF_MS = 30 * 60_000
const LONGEST_WAIT_MS = 1500

const NOWHERE: PresenceReport = { projectId: null, stageNumber: null, activity: null }

let current: PresenceReport | null = null
let heartbeat: NodeJS.Timeout | null = null
let locked = false
let mutedUntil = 0
let lastSent: string | null = null

/** What a window shows now; null: nobody is signed in there any more. */
export async function report(seen: unknown): Promise<void> {
  if (seen !== null) {
    current = cleanReport(seen)
    heartbeat ??= setInterval(() => push(true), HEARTBEAT_MS).unref()
    return push()
  }
  if (current || heartbeat) {
    stop()
    await put('offline', null)
  }
}

/** The application ends: it doesn't wait, and the report has what time is left. */
export function goOffline(): void {
  if (!heartbeat) return
  clearInterval(heartbeat)
  heartbeat = null
  void put('offline', current)
}

/** Gives what comes back to the workspace. */
export async function leaveWorkspace(): Promise<() => void> {
  const left = current
  if (!left && !heartbeat) return () => {}
  stop()
  await inTime(LONGEST_WAIT_MS, put('offline', left))
  return () => void report(left)
}

/** Once, at start-up. */
export function watchPower(): void {
  const { power } = shell()
  const lock = (now: boolean) => () => {
    locked = now
    if (heartbeat) void push()
  }
  power.on('lock-screen', lock(true))
  power.on('unlock-screen', lock(false))
  power.on('suspend', () => {
    if (!heartbeat) return
    lastSent = null
    void put('offline', current)
  })
  power.on('resume', () => {
    if (heartbeat) void push(true)
  })
}

function stop(): void {
  if (heartbeat) clearInterval(heartbeat)
  heartbeat = null
  current = null
  lastSent = null
}

async function push(always = false): Promise<void> {
  const state = locked || shell().power.isIdle() ? 'idle' : 'active'
  const now = JSON.stringify([state, current])
  if (!always && now === lastSent) return
  lastSent = now
  await put(state, current)
}

async function put(state: PresenceStatus, report: PresenceReport | null): Promise<void> {
  if (Date.now() < mutedUntil) return
  const answer = await call('PUT', '/team/presence', { state, ...(report ?? NOWHERE) })
  if (isMissingRoute(answer)) mutedUntil = Date.now() + UNSUPPORTED_BACKOFF_MS
}

export function cleanReport(seen: unknown): PresenceReport {
  const { projectId, stageNumber, activity } = (seen ?? {}) as Record<string, unknown>
  const stage = isId(projectId) && Number.isInteger(stageNumber) ? Number(stageNumber) : 0
  return {
    projectId: isId(projectId) ? projectId : null,
    stageNumber: stage >= 1 && stage <= MOST_STAGES ? stage : null,
    activity:
      typeof activity === 'string'
        ? activity.replace(/\s+/g, ' ').trim().slice(0, LONGEST.activity) || null
        : null,
  }
}

// Tells the others in the workspace what the user has on the screen, and whether they are at the computer. Each change is sent at once, and
// the state again every minute: if that stops, the service knows that the user has gone.

import { LONGEST } from '../../../common/limits'
import { MOST_STAGES } from '../../../common/pipelines'
import { isId } from '../../core/ids'
import { shell } from '../../core/shell'
import { inTime } from '../../core/time-limit'
import { call, isMissingRoute } from '../../session'
import type { PresenceReport, PresenceStatus } from '../records'

const HEARTBEAT_MS = 60_000
/** An older service doesn't know presence. After so many milliseconds, it is tried again. */
const UNSUPPORTED_BACKOFF_MS = 30 * 60_000
/** How long the change to another workspace waits for this. */
const LONGEST_WAIT_MS = 1500

const NOWHERE: PresenceReport = { projectId: null, stageNumber: null, activity: null }

let currentReport: PresenceReport | null = null
let heartbeat: NodeJS.Timeout | null = null
let isLocked = false
/** Until then, nothing is sent: the service doesn't know presence. */
let mutedUntil = 0
/** What was sent last, as JSON. */
let lastSent: string | null = null

/** Takes what a window shows now. Null: nobody is signed in any more. */
export async function report(shownInWindow: unknown): Promise<void> {
  if (shownInWindow !== null) {
    currentReport = cleanReport(shownInWindow)
    heartbeat ??= setInterval(() => sendState({ always: true }), HEARTBEAT_MS).unref()
    return sendState()
  }
  if (currentReport || heartbeat) {
    stop()
    await put('offline', null)
  }
}

/** The project that is on the screen, or was last. Null: the window hasn't said. */
export const projectShown = (): string | null => currentReport?.projectId ?? null

/** Called when the application ends. It doesn't wait for this, so the message may not arrive. */
export function goOffline(): void {
  if (!heartbeat) return
  clearInterval(heartbeat)
  heartbeat = null
  void put('offline', currentReport)
}

/** Tells the workspace that the user has left it. The answer is a function that takes this back, for when the change doesn't work. */
export async function leaveWorkspace(): Promise<() => void> {
  const reportToRestore = currentReport
  if (!reportToRestore && !heartbeat) return () => {}
  stop()
  await inTime(LONGEST_WAIT_MS, put('offline', reportToRestore))
  return () => void report(reportToRestore)
}

/** Called once, at start-up. */
export function watchPower(): void {
  const { power } = shell()
  const setLocked = (isNowLocked: boolean) => () => {
    isLocked = isNowLocked
    if (heartbeat) void sendState()
  }
  power.on('lock-screen', setLocked(true))
  power.on('unlock-screen', setLocked(false))
  power.on('suspend', () => {
    if (!heartbeat) return
    lastSent = null
    void put('offline', currentReport)
  })
  power.on('resume', () => {
    if (heartbeat) void sendState({ always: true })
  })
}

function stop(): void {
  if (heartbeat) clearInterval(heartbeat)
  heartbeat = null
  currentReport = null
  lastSent = null
}

/** Sends the state if it has changed, or `always`. */
async function sendState({ always = false } = {}): Promise<void> {
  const state = isLocked || shell().power.isIdle() ? 'idle' : 'active'
  const message = JSON.stringify([state, currentReport])
  if (!always && message === lastSent) return
  lastSent = message
  await put(state, currentReport)
}

/** Tells the service where the user is. */
async function put(state: PresenceStatus, report: PresenceReport | null): Promise<void> {
  if (Date.now() < mutedUntil) return
  const answer = await call('PUT', '/team/presence', { state, ...(report ?? NOWHERE) })
  if (isMissingRoute(answer)) mutedUntil = Date.now() + UNSUPPORTED_BACKOFF_MS
}

/** Reads what a window has sent. Whatever can't be right becomes null. */
export function cleanReport(source: unknown): PresenceReport {
  const { projectId, stageNumber, activity } = (source ?? {}) as Record<string, unknown>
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

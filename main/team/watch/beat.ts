// The clock for everything that is looked at again and again. After the computer has slept, what was due meanwhile is done at once. All
// looks come from one timer that is started with the application: a timer that some work had started would stay in that work's workspace.

import { connectivity, inWorkspace, selectedWorkspaceId } from '../../session'

const BEAT_MS = 1000
/** After a look that has failed, the next one is due in this time. */
const AFTER_TROUBLE_MS = 60_000

interface RepeatedLook {
  /** Makes the next look due in so many milliseconds, whatever was planned. */
  in(ms: number): void
}

interface PlannedLook {
  dueAt: number
  isLooking: boolean
  /** Answers in how many milliseconds it is due the next time. */
  look(): Promise<number> | number
}

const plannedLooks: PlannedLook[] = []

/** Calls `look` again and again while there is a workspace, for the first time after `firstMs`. */
export function repeatLook(firstMs: number, look: PlannedLook['look']): RepeatedLook {
  const planned: PlannedLook = { dueAt: Date.now() + firstMs, isLooking: false, look }
  plannedLooks.push(planned)
  return {
    in(ms) {
      planned.dueAt = Date.now() + ms
    },
  }
}

async function lookNow(planned: PlannedLook): Promise<void> {
  const dueBefore = planned.dueAt
  planned.isLooking = true
  const nextMs = await Promise.resolve(inWorkspace(selectedWorkspaceId(), planned.look)).catch(error => {
    console.error('[plovin] Watching the team:', error)
    return AFTER_TROUBLE_MS
  })
  planned.isLooking = false
  // During the look, somebody may have asked for another time.
  if (planned.dueAt === dueBefore) planned.dueAt = Date.now() + nextMs
}

export function startBeat(): void {
  setInterval(() => {
    if (!selectedWorkspaceId()) return
    for (const planned of plannedLooks) {
      if (!planned.isLooking && Date.now() >= planned.dueAt) void lookNow(planned)
    }
  }, BEAT_MS).unref()
}

export const isOnline = (): boolean => connectivity().online

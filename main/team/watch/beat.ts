// The clock for everything that is looked at again and again. After the computer has slept, what was due meanwhile is done at once. The
// clock is started outside of any piece of work, so that no look is taken for a part of one.

import { connectivity, inWorkspace, selectedWorkspaceId } from '../../session'

const BEAT_MS = 1000
const AFTER_TROUBLE_MS = 60_000

interface Round {
  /** Makes the next look due in so many milliseconds, whatever was planned. */
  in(ms: number): void
}

interface Planned {
  dueAt: number
  isLooking: boolean
  look(): Promise<number> | number
}

const rounds: Planned[] = []

/**
 * Calls `look` again and again. It answers after how many milliseconds it is due the next time. It is only called while there is a
 * workspace.
 */
export function repeatLook(firstMs: number, look: Planned['look']): Round {
  const round: Planned = { dueAt: Date.now() + firstMs, isLooking: false, look }
  rounds.push(round)
  return {
    in(ms) {
      round.dueAt = Date.now() + ms
    },
  }
}

async function lookNow(round: Planned): Promise<void> {
  const dueBefore = round.dueAt
  round.isLooking = true
  const next = await Promise.resolve(inWorkspace(selectedWorkspaceId(), round.look)).catch(error => {
    console.error('[plovin] Watching the team:', error)
    return AFTER_TROUBLE_MS
  })
  round.isLooking = false
  // During the look, somebody may have asked for another time.
  if (round.dueAt === dueBefore) round.dueAt = Date.now() + next
}

export function startBeat(): void {
  setInterval(() => {
    if (!selectedWorkspaceId()) return
    for (const round of rounds) {
      if (!round.isLooking && Date.now() >= round.dueAt) void lookNow(round)
    }
  }, BEAT_MS).unref()
}

export const isOnline = (): boolean => connectivity().online

// Everything that is looked at again and again, on one clock. It was started outside of any piece of work, so a look is never
// taken for part of one, and after the computer has slept what was due meanwhile is done at once.

import { connectivity, inWorkspace, selectedWorkspaceId } from '../../session'

const BEAT_MS = 1000
const AFTER_TROUBLE_MS = 60_000

interface Round {
  /** Looks after so many milliseconds, whatever was planned. */
  in(ms: number): void
}

interface Planned {
  dueAt: number
  isLooking: boolean
  look(): Promise<number> | number
}

const rounds: Planned[] = []

/** `look` answers after how many milliseconds it is due again. There is always a workspace then. */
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
  const planned = round.dueAt
  round.isLooking = true
  const next = await Promise.resolve(inWorkspace(selectedWorkspaceId(), round.look)).catch(error => {
    console.error('[plovin] Watching the team:', error)
    return AFTER_TROUBLE_MS
  })
  round.isLooking = false
  // Somebody may have asked for another time meanwhile.
  if (round.dueAt === planned) round.dueAt = Date.now() + next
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

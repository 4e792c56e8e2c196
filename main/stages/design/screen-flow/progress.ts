// How far the designer is with the last request, as the log tells it.

import type { LogEvent } from '../../common/log'
import type { ScreensInventory } from './records'

/** The branch's last commit when an agent's turn began. */
interface Turn {
  since: string | null
}

export type Progress =
  /** Nothing is drawn for it, and nothing of an earlier one is left. */
  | { step: 'asked' }
  /** An agent draws, or nobody has seen the end of it: what it was writing may lie in the folder. */
  | ({ step: 'drawing' } & Turn)
  /** The agent's turn is over and has led to nothing yet. The design may have frames that are on no list. */
  | ({ step: 'ended' } & Turn)
  /** What is on the agent's list has to be read back. */
  | ({ step: 'drawn'; list: ScreensInventory; over: DrawnOver | null } & Turn)
  /** The screens are known, and only have to be saved. */
  | { step: 'read' }

/** The digest of the design file when that turn began, and the time when it was over. */
interface DrawnOver {
  design: string | null
  endedAt: number
}

const sinceOf = (now: Progress): string | null => ('since' in now ? now.since : null)

const ended = (now: Progress): Progress => (now.step === 'drawing' ? { ...now, step: 'ended' } : now)

const STEPS: Record<string, (now: Progress, event: LogEvent) => Progress> = {
  inputs(now) {
    if (now.step === 'drawn') return { step: 'ended', since: now.since }
    return now.step === 'read' ? { step: 'asked' } : now
  },
  begun: (_, { commit }) => ({ step: 'drawing', since: (commit as string | undefined) ?? null }),
  turn: ended,
  cleared: ended,
  drawn: (now, { inventory, over }) => ({
    step: 'drawn',
    list: inventory as ScreensInventory,
    over: (over as DrawnOver | undefined) ?? null,
    since: sinceOf(now),
  }),
  // The agent's files are there, without the frames that they tell of.
  lost: now => ({ step: 'drawing', since: sinceOf(now) }),
  inventory: (now, { sync }) => (sync ? now : { step: 'read' }),
}

export const advanced = (now: Progress, event: LogEvent): Progress => STEPS[event.type]?.(now, event) ?? now

// How far the agent has got with the last request, as the log's events tell it. After a stop or a crash, the work goes on from there.

import type { LogEvent } from '../../common/log'
import type { ScreensInventory } from './records'

interface Turn {
  /** The branch's last commit when the agent's turn began. */
  since: string | null
}

export type Progress =
  /** Nothing is drawn for the request yet, and nothing of an earlier one is left. */
  | { step: 'asked' }
  /** An agent draws, or was cut off while it did: half of what it was writing may lie in the folder. */
  | ({ step: 'drawing' } & Turn)
  /** The agent's turn is over without a list of screens. The design may have frames that are on no list. */
  | ({ step: 'ended' } & Turn)
  /** The agent has listed its screens. They have to be read back from the design tool. */
  | ({ step: 'drawn'; list: ScreensInventory; turnEnd: TurnEnd | null } & Turn)
  /** The screens were read back, and only have to be saved. */
  | { step: 'read' }

interface TurnEnd {
  /** The digest of the design file when the turn began. */
  design: string | null
  /** The time when it was over, in milliseconds. */
  endedAt: number
}

const sinceOf = (progress: Progress): string | null => ('since' in progress ? progress.since : null)

const afterTurn = (progress: Progress): Progress =>
  progress.step === 'drawing' ? { ...progress, step: 'ended' } : progress

const STEPS: Record<string, (progress: Progress, event: LogEvent) => Progress> = {
  // A new request. The list of the last one doesn't count for it, though that one's frames may still be in the design.
  inputs(progress) {
    if (progress.step === 'drawn') return { step: 'ended', since: progress.since }
    return progress.step === 'read' ? { step: 'asked' } : progress
  },
  begun: (_, { commit }) => ({ step: 'drawing', since: (commit as string | undefined) ?? null }),
  turn: afterTurn,
  // What an agent had begun to write when it was cut off was put aside.
  cleared: afterTurn,
  drawn: (progress, { inventory, over }) => ({
    step: 'drawn',
    list: inventory as ScreensInventory,
    turnEnd: (over as TurnEnd | undefined) ?? null,
    since: sinceOf(progress),
  }),
  // Pen.dev was closed, and the agent's frames with it. What it has written into the folder tells of them still.
  lost: progress => ({ step: 'drawing', since: sinceOf(progress) }),
  // With `sync`, the screens were only read again, without an agent's turn: that is no part of the request.
  inventory: (progress, { sync }) => (sync ? progress : { step: 'read' }),
}

export const progressAfter = (progress: Progress, event: LogEvent): Progress =>
  STEPS[event.type]?.(progress, event) ?? progress

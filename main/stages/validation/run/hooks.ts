// What else happens around a validation: the automatic fixes after it. They build on this folder, so they hand in their
// functions here instead of being imported.

import type { Stage09Memory } from '../memory'

/** How a validation came to its end on this computer. */
export type RunOutcome =
  /** Every requirement has a verdict, good or bad. */
  | 'validated'
  | 'failed'
  /** The user has stopped it. */
  | 'stopped'

interface RunHooks {
  onBegin(record: Stage09Memory, by: 'user' | 'autopilot'): void
  /** Called when the work is over, so that other work may begin. Not when another computer has taken over the run, which goes on there. */
  onEnded(record: Stage09Memory, outcome: RunOutcome): void
}

let hooks: RunHooks = { onBegin: () => {}, onEnded: () => {} }

export function handInToRun(parts: Partial<RunHooks>): void {
  hooks = { ...hooks, ...parts }
}

export const runHooks = (): Readonly<RunHooks> => hooks

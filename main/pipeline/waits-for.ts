// Says in one text what a stage needs of a person before it goes on, for lists and messages outside of its screen.

import { askedIn, CUT_OFF, turnAt } from '../../common/whose-turn'
import type { StageView } from '../core/bridge/stage-view'
import { isStageDone } from './runs'

/** Fields that only some stages have in their views. */
interface BlockedView {
  error?: string | null
  /** What keeps its results from being approved. */
  gateReasons?: readonly string[]
  /** What keeps a release from starting. */
  blockers?: readonly string[]
}

/** Null: it needs nothing, or is being worked on. */
export function waitsFor(view: StageView): string | null {
  const turn = turnAt(view)
  if (turn.who === 'agent' || isStageDone(view.stage)) return null
  const { error, gateReasons = [], blockers = [] } = view as BlockedView
  // The gate's reasons below aren't the answer here: they say that the run isn't over yet, but its work was cut off.
  if (turn.who === 'person' && turn.halt === 'interrupted') return error || CUT_OFF
  // A result may want more than a look before it can be approved, as the choice of a logo.
  return error || [...gateReasons, ...blockers].join(' ') || askedIn(turn) || view.waits
}

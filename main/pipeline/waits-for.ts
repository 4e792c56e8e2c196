// What a stage needs of a person before it goes on, in one text for those who don't see its screen.

import { askedIn, CUT_OFF, turnAt } from '../../common/whose-turn'
import type { StageView } from '../core/bridge/stage-view'
import { isStageDone } from './runs'

/** As the screens call them. */
interface Said {
  error?: string | null
  /** What keeps its results from being approved. */
  gateReasons?: readonly string[]
  /** What keeps a release from starting. */
  blockers?: readonly string[]
}

/** Null: nothing, or it is being worked on. */
export function waitsFor(view: StageView): string | null {
  const turn = turnAt(view)
  if (turn.who === 'agent' || isStageDone(view.stage)) return null
  const { error, gateReasons = [], blockers = [] } = view as Said
  // To its gate, what was cut off still runs.
  if (turn.who === 'person' && turn.halt === 'interrupted') return error || CUT_OFF
  // A result may want more than a look before it can be approved, as the choice of a logo.
  return error || [...gateReasons, ...blockers].join(' ') || askedIn(turn) || view.waits
}

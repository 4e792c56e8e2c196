// One pass over the queue: runs what is asked for, one job after the other, and closes the run when nothing is left.

import type { Result } from '../../../core/result'
import type { Stage07Memory } from '../memory'
import type { Stage07View } from '../records'
import { store } from '../store'

/**
 * Goes on by itself. While a pass goes on, it takes up what is queued meanwhile, and this only shows it. What nobody has
 * asked for fails in silence: somebody else may be quicker, or allowed to.
 */
export function drive(r: Stage07Memory, _isAsked = true): Result<Stage07View> {
  return store.reply(r)
}

// Watches for what the user should be told: stages, messages, questions, AI teammates who wait, and tokens that expire.

import { config } from '../../core/config'
import { watchArrivals } from './arrivals'
import { startBeat } from './beat'
import { watchMessages } from './messages'
import { watchQuestions } from './questions'
import { watchStages } from './stages'
import { watchTokens } from './tokens'
import { watchWaits } from './waits'

export { isOnline, repeatLook } from './beat'
export { onStageTurn } from './stages'

/** Called once, at start-up. */
export function startWatching(): void {
  if (!config().watchesTeam) return
  watchStages()
  watchMessages()
  watchQuestions()
  watchWaits()
  watchTokens()
  watchArrivals()
  startBeat()
}

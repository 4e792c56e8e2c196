// Looks after what the user is to be told: stages, messages, questions, AI teammates that wait, tokens that end.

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

/** Once, at start-up. */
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

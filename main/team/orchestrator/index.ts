// Gives AI teammates the stages that they own, and follows their work. It looks at all of it every 20
// seconds, and at once when something has happened.

import { config } from '../../core/config'
import { onWorkGiven } from '../teammates'
import { isOnline, onStageTurn, repeatLook } from '../watch'
import { lookAfterTeammates } from './pass'

const EVERY_MS = 20_000

/** Called once, at start-up. */
export function startOrchestrator(): void {
  if (!config().watchesTeam) return
  const nextLook = repeatLook(0, async () => {
    if (isOnline()) await lookAfterTeammates()
    return EVERY_MS
  })
  onWorkGiven(() => nextLook.in(0))
  onStageTurn(() => nextLook.in(0))
}

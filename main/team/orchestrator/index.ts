// Gives AI teammates the stages that they own, and follows their work.

import { config } from '../../core/config'
import { connectivity, inWorkspace, selectedWorkspaceId } from '../../session'
import { onWorkGiven } from '../teammates'
import { pass } from './pass'

const EVERY_MS = 20_000

let isLooking = false
let looksAgain = false

/** One look at a time, however long it takes. */
async function look(): Promise<void> {
  if (isLooking) {
    looksAgain = true
    return
  }
  isLooking = true
  do {
    looksAgain = false
    const workspaceId = selectedWorkspaceId()
    if (!workspaceId || !connectivity().online) break
    await inWorkspace(workspaceId, pass).catch(error => console.error('[plovin] AI teammates:', error))
  } while (looksAgain)
  isLooking = false
}

/** Once, at start-up. */
export function startOrchestrator(): void {
  if (!config().watchesTeam) return
  setInterval(() => !isLooking && void look(), EVERY_MS).unref()
  onWorkGiven(() => void look())
  void look()
}

// Merges and pushes approved work that couldn't be merged or pushed at once, because the application ended or the remote couldn't be
// reached.

import { shell } from '../../core/shell'
import { publishProject } from '../../git'
import { mergeApprovedStage } from '../../pipeline'
import { inWorkspace } from '../../session'
import { repeatLook } from './beat'
import { knownProjects } from './stages'

const FIRST_MS = 8000
const LOOK_MS = 30_000
/**
 * Without a network, it is looked at more often. The services may be on this computer, so nothing else notices when the network is back.
 */
const NO_NETWORK_MS = 3000
/** After each further failure in a row the pause is twice as long, but no longer than this. */
const LONGEST_MS = 30 * 60_000

export function watchArrivals(): void {
  let failures = 0
  repeatLook(FIRST_MS, async () => {
    if (!shell().system.isOnline()) {
      failures = 0
      return NO_NETWORK_MS
    }
    const results: boolean[] = []
    for (const { card, workspaceId } of [...knownProjects()]) {
      results.push(await inWorkspace(workspaceId, () => publishProject(card.id, mergeApprovedStage)))
    }
    failures = results.includes(false) ? failures + 1 : 0
    return Math.min(LOOK_MS * 2 ** Math.max(0, failures - 1), LONGEST_MS)
  })
}

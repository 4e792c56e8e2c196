// Sees to it that approved work arrives: what couldn't be merged before the application ended, or pushed at once, is taken up as soon
// as the remote can be reached.

import { shell } from '../../core/shell'
import { publishProject } from '../../git'
import { mergeApprovedStage } from '../../pipeline'
import { inWorkspace } from '../../session'
import { repeatLook } from './beat'
import { knownProjects } from './stages'

const FIRST_MS = 8000
const LOOK_MS = 30_000
/** The services may be on this computer, so that nobody else notices when the line is back. */
const NO_NETWORK_MS = 3000
/** A remote that refuses isn't asked all day long. */
const LONGEST_MS = 30 * 60_000

export function watchArrivals(): void {
  let failures = 0
  repeatLook(FIRST_MS, async () => {
    if (!shell().system.isOnline()) {
      failures = 0
      return NO_NETWORK_MS
    }
    const arrived: boolean[] = []
    for (const { card, workspaceId } of [...knownProjects()]) {
      arrived.push(await inWorkspace(workspaceId, () => publishProject(card.id, mergeApprovedStage)))
    }
    failures = arrived.includes(false) ? failures + 1 : 0
    return Math.min(LOOK_MS * 2 ** Math.max(0, failures - 1), LONGEST_MS)
  })
}

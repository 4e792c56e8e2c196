// What the rest of the main process may use of the team: its people, its AI teammates, and what the user is told.

import { registerNotices } from './notices'
import { startOrchestrator } from './orchestrator'
import { registerPeople } from './people'
import { registerTalk } from './talk'
import { registerTeammates } from './teammates'
import { startWatching } from './watch'

export { clip } from './notices'
export {
  approvalQuestion,
  type StageAt,
  stageIn,
  type UpForApproval,
  upForApproval,
} from './talk/approval'
export { talkTurn } from './talk/turn'
export { crewOverview, giveWork, thread as teammateThread } from './teammates'

/** Called once, at start-up. */
export function registerTeam(): void {
  registerNotices()
  registerPeople()
  registerTeammates()
  registerTalk()
  startWatching()
  startOrchestrator()
}

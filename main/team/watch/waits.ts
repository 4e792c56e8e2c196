// Tells the user when an AI teammate waits for them. Every member's application sees all teammates, and tells only its own user.

import { activeWorkspaceId, inWorkspace, onSessionChange, readMe } from '../../session'
import { eventId, isEventId } from '../event-id'
import { isJustTold, notifyWaitingHuman, settleWaits } from '../notices'
import { teamOverview } from '../people'
import type { AgenticTeamOverview, Assignment } from '../records'
import { observeCrew } from '../teammates'

/** The id of a wait. A nudge gives it a new one, so that the user is told again. */
const waitId = ({ id, waitingSince, waitingReason, lastNudgedAt }: Assignment): string =>
  eventId(id, waitingSince ?? waitingReason, lastNudgedAt)

/** Ids of the present waits for which the user was told, or needn't be since somebody else is. */
let announcedIds = new Set<string>()

export function watchWaits(): void {
  observeCrew(overview => {
    const done = inWorkspace(activeWorkspaceId(), () => tellWaits(overview))
    void done.catch(error => console.error('[plovin] Waits:', error))
  })
  onSessionChange(() => announcedIds.clear())
}

async function tellWaits({ teammates, assignments }: AgenticTeamOverview): Promise<void> {
  const waitingAssignments = assignments.filter(({ status }) => status === 'waiting_on_human')
  const newWaits = waitingAssignments.filter(each => !announcedIds.has(waitId(each)))
  const idsBefore = announcedIds
  announcedIds = new Set(waitingAssignments.map(waitId))

  // Waits that only the inbox still has are over. Those of assignments have an event's id, which a teammate's question in a talk lacks.
  // An entry that is only seconds old stays: this overview may have been asked for before it.
  const workspace = activeWorkspaceId()
  settleWaits(
    item =>
      item.open.type === 'route' &&
      isEventId(item.id) &&
      item.workspaceId === workspace &&
      !(announcedIds.has(item.id) || isJustTold(item)),
  )

  if (!newWaits.length) return
  const [me, team] = await Promise.all([readMe(), teamOverview()])
  if (!me.ok || !team.ok) {
    // Nobody knows whom the waits are for. They count as new again the next time.
    announcedIds = idsBefore
    return
  }

  const { membership, permissions } = me.data
  const isMember = (id: string | null | undefined) => team.data.members.some(member => member.id === id)
  for (const assignment of newWaits) {
    const teammate = teammates.find(({ id }) => id === assignment.teammateId)
    // The teammate's partner is told, or else the one who has given the work. If both have left, it is everybody who may approve.
    const awaitedMemberId = [teammate?.pairedMemberId, assignment.memberId].find(isMember)
    const isForUser = awaitedMemberId ? awaitedMemberId === membership?.id : permissions.canApproveDocuments
    if (teammate && isForUser) {
      notifyWaitingHuman(teammate, assignment.waitingReason, { ...assignment, id: waitId(assignment) })
    }
  }
}

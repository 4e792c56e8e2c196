// A paused teammate's work comes to rest on the computer that does it.

import { driverOf } from '../../pipeline'
import type { AgenticTeamOverview } from '../records'

/** By teammate and project: whoever goes on all the same was told to by a person. */
const pausedWork = new Set<string>()

/** Only the building of phases can pause, between two tasks. Every other stage finishes its turn. */
export async function pauseWith({ teammates, assignments }: AgenticTeamOverview): Promise<void> {
  const build = driverOf('implementation')
  for (const { teammateId, projectId, status, stageNumber } of assignments) {
    const key = `${teammateId} ${projectId}`
    if (!teammates.find(({ id }) => id === teammateId)?.paused) {
      pausedWork.delete(key)
      continue
    }
    const view = status === 'working' ? build?.peek(projectId) : null
    if (view?.stage.number !== stageNumber) continue
    const wasPaused = pausedWork.has(key)
    // A pause offers the last task for a review, which nobody has asked for.
    const offersReview = view.waiting?.reason === 'review' && !view.options.stopAfterTask
    if (view.working ? !wasPaused && !view.pausing : wasPaused && offersReview) await build?.pause(projectId)
    if (view.working) pausedWork.add(key)
  }
}

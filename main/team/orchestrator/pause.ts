// Pauses the work of a teammate who was paused, on the computer that does it.

import { driverOf } from '../../pipeline'
import type { AgenticTeamOverview } from '../records'

/**
 * What was paused here, as "teammate project". It is paused only once: if the work goes on although its teammate is paused, a person has
 * wanted that.
 */
const pausedWork = new Set<string>()

/** Only the implementation can pause, between two tasks. All other stages finish what they have begun. */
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
    // After a pause the stage offers its last task for a review, which nobody has asked for. Pausing once more takes that back.
    const offersReview = view.waiting?.reason === 'review' && !view.options.stopAfterTask
    const needsPause = view.working ? !wasPaused && !view.pausing : wasPaused && offersReview
    if (needsPause) await build?.pause(projectId)
    if (view.working) pausedWork.add(key)
  }
}

// Hands a phase whose tasks are all closed over to people: its pull request is ready, and tells everything.

import { github } from '../../../git'
import type { Drive } from '../../common/drive'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow } from '../phases/records'
import { patchCost } from '../phases/service'
import { log, ofPhase, workOn } from '../phases/store'
import { ensurePullRequest, noteGitError, pushAll, updatePrBody } from '../pull-request/open'
import { refreshReport } from '../pull-request/refresh'
import { inPhase } from '../turns/place'

export async function finishPhase(r: Stage06Memory, drive: Drive, row: PhaseRow): Promise<void> {
  const { run } = drive
  const activity = 'Getting the pull request ready for review…'
  workOn(r, { task: null, talking: false, liveInput: false, activity })
  await ensurePullRequest(r, run, row)
  const isHeldUp = row.commits.some(({ pushed }) => !pushed) && (await pushAll(r, run, row)) !== null
  // Stops here when it is for a conflict with what others have pushed.
  if (isHeldUp) await inPhase(r, drive, row, async () => {})
  const { pr } = row
  if (pr?.state === 'open' && pr.draft && pr.nodeId) {
    const marked = await github.markReadyForReview(pr.nodeId)
    if (marked.ok) log(r, run, { type: 'pr-ready', ...ofPhase(row) })
    else noteGitError(r, `Couldn’t mark PR #${pr.number} ready for review: ${marked.error.message}`)
  }
  updatePrBody(r, row)
  await refreshReport(r, row).catch(() => null)
  log(r, run, { type: 'review', ...ofPhase(row) })
  patchCost(r, run)
}

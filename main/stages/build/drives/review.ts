// Gets a phase ready for people to review once all its tasks are closed.

import { github } from '../../../git'
import type { Drive } from '../../common/drive'
import { ownWorkIn } from '../../common/text'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow } from '../phases/records'
import { patchCost } from '../phases/service'
import { log, ofPhase, store, updateWorking } from '../phases/store'
import { ensurePullRequest, noteGitError, pushAll, updatePrBody } from '../pull-request/open'
import { refreshReport } from '../pull-request/refresh'
import { onPhaseBranch } from '../turns/place'

export async function finishPhase(record: Stage06Memory, drive: Drive, row: PhaseRow): Promise<void> {
  const { run } = drive
  const activity = 'Getting the pull request ready for review…'
  updateWorking(record, { task: null, talking: false, liveInput: false, activity })
  await ensurePullRequest(record, run, row)

  const hasUnpushed = row.commits.some(({ pushed }) => pushed === false)
  const pushProblem = hasUnpushed ? await pushAll(record, run, row) : null
  // Others may have pushed something that conflicts with the phase. Entering its branch throws then, which ends the work.
  if (pushProblem !== null) await onPhaseBranch(record, drive, row, async () => {})

  const { pr } = row
  if (pr?.state === 'open' && pr.draft && pr.nodeId) {
    const marked = await github.markReadyForReview(pr.nodeId)
    if (marked.ok) log(record, run, { type: 'pr-ready', ...ofPhase(row) })
    else noteGitError(record, `Couldn’t mark PR #${pr.number} ready for review: ${marked.error.message}`)
  }

  updatePrBody(record, row)
  await refreshReport(record, row).catch(() => null)
  // Whoever approves the phase is told of all that an agent may not have written, also where they have no clone to find it in.
  await store.seeOwnCommits(record, { fetches: false })
  log(record, run, { type: 'review', ownWork: ownWorkIn(record.ownCommits), ...ofPhase(row) })
  patchCost(record, run)
}

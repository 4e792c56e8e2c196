// Has an agent mend the pull request of a phase, or merge the phase's branch with what others have pushed to it.

import { about, type Failure, type Result } from '../../../core/result'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import type { Stage06Memory } from '../phases/memory'
import { phaseStatus } from '../phases/progress'
import type { PhaseRow, Stage06View } from '../phases/records'
import { monitor, refreshReport } from '../pull-request/refresh'
import { onPhaseBranch } from '../turns/place'
import { fixPullRequest, nameOfWork } from '../turns/pull-request'
import { begin } from './begin'
import { afterWork, drive } from './build'

/** GitHub needs a moment to look at what was pushed. */
const LOOK_AFTER_MS = 10_000

export function fixDrive(record: Stage06Memory, row: PhaseRow): Result<Stage06View> {
  const { number: phase } = row.api
  const name = nameOfWork(row)
  const stopOn = (error: Failure) => {
    record.error = error
    record.recovery = { kind: 'fix', phase }
  }
  const wasInConflict = record.isInConflict
  record.recovery = null
  record.isInConflict = false
  return begin(record, {
    working: { activity: `Preparing to fix ${name}…`, phase, fixing: true },
    async run(job) {
      const report = row.pr ? await readReport(record, row, job) : { ...NO_REPORT, base: record.base }
      const fix = (tree: Tree) => fixPullRequest(record, job, tree, row, report)
      const problem = await onPhaseBranch(record, job, row, fix, { mayConflict: true })
      if (problem) stopOn(problem)
    },
    failed: failure => stopOn(about(failure, `Couldn’t fix ${name}: ${failure.message}`)),
    ended(stopped) {
      monitor(record, LOOK_AFTER_MS)
      if (stopped) return
      // The build had stopped because of what is mended now.
      const hadStopped = phaseStatus(record, row) !== 'review' || wasInConflict
      if (!record.error && hadStopped) drive(record)
      else afterWork(record)
    },
  })
}

/** For a phase without a pull request: only its branch is to be merged with what others have pushed. */
const NO_REPORT = { url: '', mergeable: 'unknown', conflicts: [], checks: [] } as const

async function readReport(record: Stage06Memory, row: PhaseRow, job: Pick<Drive, 'say'>) {
  const name = nameOfWork(row)
  job.say('Reading the pull request…')
  const report = (await refreshReport(record, row)) ?? row.report
  if (!report) throw new Error(`Couldn’t read ${name}.`)
  if (report.state === 'merged') throw new Error(`${name} is already merged.`)
  if (report.state === 'closed') throw new Error(`${name} was closed on GitHub. Reopen it first.`)
  return report
}

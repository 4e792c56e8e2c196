// Begins a piece of stage 06's work. There is one at a time, and its run is claimed first, so that no other computer works on
// it.

import type { Failure, Result } from '../../../core/result'
import { resumeRun } from '../../../session'
import { claim, type Drive } from '../../common/drive'
import { elsewhereOf, workNow } from '../../common/record'
import { putRun } from '../../common/runs'
import { runsOf } from '../../common/store-loading'
import { start } from '../../common/work'
import type { Stage06Memory } from '../phases/memory'
import type { Stage06View, Stage06Working } from '../phases/records'
import { store } from '../phases/store'
import { forgetGitError } from '../pull-request/open'

interface DriveTask {
  /** What the screen shows of the work at its beginning. */
  working: Partial<Stage06Working> & { activity: string }
  run(drive: Drive): Promise<void>
  /** Isn't called when the user has stopped the work. */
  failed(failure: Failure): void
  /** The next piece of work may begin. `stopped`: the user has stopped this one. */
  ended?(stopped: boolean): void
}

export function begin(
  record: Stage06Memory,
  { working, run, failed, ended }: DriveTask,
): Result<Stage06View> {
  // The next look at the pull request would come in the middle of this work.
  clearTimeout(record.monitor ?? undefined)
  record.monitor = null
  forgetGitError(record, 'stash')

  const work = { ...workNow(working.activity), phase: null, task: null, planning: false, ...working }
  return start(store, record, work, {
    async run(job) {
      const phases = record.phases.map(({ api: { number, name } }) => ({ number, name }))
      // Whichever run is open goes on. A new one is told the phases that there are.
      const drive = await claim(record, job, () => true, { phases }).catch(async error => {
        // Two people have begun at once. For the second one nothing has failed: the other one is shown at work.
        const runs = await runsOf(record.project, record.stage)
        if (runs.ok && elsewhereOf({ runs: runs.data })) job.lose()
        throw error
      })
      if (drive.run.pauseMode) await endPause(record, drive)
      await run(drive)
    },
    async failed({ stopped, lost: _, ...failure }) {
      if (!stopped) failed(failure)
    },
    ended(stopped) {
      record.pausing = false
      ended?.(stopped)
    },
  })
}

async function endPause(record: Stage06Memory, { run }: Drive): Promise<void> {
  const resumed = await resumeRun(run.id)
  if (resumed.ok) putRun(record, resumed.data)
}

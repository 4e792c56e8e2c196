// One pass over the queue of checks and fixes: does one job after the other, and closes the run when nothing is left.

import type { Result } from '../../../core/result'
import type { Drive } from '../../common/drive'
import { workNow } from '../../common/record'
import { isStopped, type Job, start } from '../../common/work'
import { STOPPED_FIX } from '../fold'
import type { Stage07Memory } from '../memory'
import type { FixState, Stage07View } from '../records'
import { isUnfinished } from '../rows'
import { resultsIn, store } from '../store'
import { beginPass, supersedeOnce } from './begin-pass'
import { closePass, queueOutdated } from './close'
import { runJob } from './job'
import { queueMissingChecks } from './queue'
import { takeRun } from './take-run'

/**
 * Begins a pass in the background, and answers the stage's view at once. When a pass is under way, that one takes up what has been queued.
 * A pass that nobody has asked for fails in silence: another computer may have been quicker, or this user isn't allowed to.
 */
export function drive(record: Stage07Memory, isAsked = true): Result<Stage07View> {
  if (record.working) {
    store.emit(record)
    return store.reply(record)
  }
  let hasRun = false
  const work = { ...workNow('Starting…'), check: null, fix: null }
  return start(store, record, work, {
    async run(job) {
      try {
        await runPass(record, job, () => {
          hasRun = true
        })
      } catch (error) {
        record.queue = []
        throw error
      } finally {
        if (job.signal.aborted) record.queue = []
        endFixes(record)
        record.resultEvents = resultsIn(record)
        // After a failed install, its terminal stays: nothing else says why it has failed.
        const hasFailedSetup = record.live?.key === 'setup' && !job.signal.aborted
        if (!hasFailedSetup) record.live = null
        record.jobController = null
        record.runPreparation = null
      }
    },
    async failed({ stopped, lost: _, ...failure }) {
      if (!stopped && (isAsked || hasRun)) record.error = failure
    },
    ended(stopped) {
      // Jobs that were queued while the pass was ending get a pass of their own.
      if (!stopped && record.queue.length) drive(record)
    },
  })
}

async function runPass(record: Stage07Memory, job: Job, onRunTaken: () => void): Promise<void> {
  const { drive, isNew } = await takeRun(record, job)
  onRunTaken()
  const isResume = record.queue[0]?.kind === 'resume'
  // A new run does every check, so nothing that was queued before is needed any more.
  if (isNew) record.queue = []
  else if (isResume) record.queue.shift()
  if (isNew || isResume) queueMissingChecks(record)

  // The run takes the place of the earlier ones while its first checks run already.
  const { superseding } = await beginPass(record, drive, { isNew })
  try {
    await workOffQueue(record, drive, superseding)
  } finally {
    await superseding
  }
}

async function workOffQueue(record: Stage07Memory, drive: Drive, superseding: Promise<void>): Promise<void> {
  let hasRenewed = false
  while (true) {
    for (let next = record.queue.shift(); next; next = record.queue.shift()) {
      await runJob(record, drive, next)
      if (isStopped(drive)) return
      store.emit(record)
    }
    await superseding
    if (isStopped(drive) || record.checks.some(isUnfinished)) return
    // Only if it isn't done yet: packages that couldn't be installed may have held it up.
    await supersedeOnce(record, drive)

    // Checks whose code has changed since run again, at most once: a pass has to end.
    if (!hasRenewed && (await queueOutdated(record, drive))) hasRenewed = true
    else if (await closePass(record, drive)) return
  }
}

/** Ends the fixes that the pass leaves unfinished. Those that still wait belong to the next pass, when there is one. */
function endFixes(record: Stage07Memory): void {
  const reasons: Partial<Record<FixState['status'], string>> = {
    running: STOPPED_FIX,
    ...(!record.queue.length && { queued: 'Didn’t start: the run stopped.' }),
  }
  for (const [id, fix] of record.fixes) {
    const reason = reasons[fix.status]
    if (reason) record.fixes.set(id, { ...fix, status: 'failed', reason })
  }
}

// One pass over the queue: runs what is asked for, one job after the other, and closes the run when nothing is left.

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
 * Goes on by itself. While a pass goes on, it takes up what is queued meanwhile, and this only shows it. What nobody has
 * asked for fails in silence: somebody else may be quicker, or allowed to.
 */
export function drive(record: Stage07Memory, isAsked = true): Result<Stage07View> {
  if (record.working) {
    store.emit(record)
    return store.reply(record)
  }
  let isTaken = false
  const work = { ...workNow('Starting…'), check: null, fix: null }
  return start(store, record, work, {
    async run(job) {
      try {
        await pass(record, job, () => {
          isTaken = true
        })
      } catch (error) {
        record.queue = []
        throw error
      } finally {
        if (job.signal.aborted) record.queue = []
        endFixes(record)
        // Why the packages couldn’t be installed stands nowhere else.
        const hasFailedSetup = record.live?.key === 'setup' && !job.signal.aborted
        record.resultEvents = resultsIn(record)
        if (!hasFailedSetup) record.live = null
        record.jobController = null
        record.runPreparation = null
      }
    },
    async failed({ stopped, lost: _, ...failure }) {
      if (!stopped && (isAsked || isTaken)) record.error = failure
    },
    ended(stopped) {
      // What is still queued came too late for the pass.
      if (!stopped && record.queue.length) drive(record)
    },
  })
}

async function pass(record: Stage07Memory, job: Job, taken: () => void): Promise<void> {
  const { drive, isNew, left } = await takeRun(record, job)
  taken()
  const isResume = record.queue[0]?.kind === 'resume'
  if (isNew) record.queue = []
  else if (isResume) record.queue.shift()
  if (isNew || isResume) queueMissingChecks(record)
  const { beside } = await beginPass(record, drive, isNew ? left : null)
  try {
    await work(record, drive, beside)
  } finally {
    await beside
  }
}

async function work(record: Stage07Memory, drive: Drive, beside: Promise<void>): Promise<void> {
  for (let isRenewed = false; ; ) {
    for (let next = record.queue.shift(); next; next = record.queue.shift()) {
      await runJob(record, drive, next)
      if (isStopped(drive)) return
      store.emit(record)
    }
    await beside
    if (isStopped(drive) || record.checks.some(isUnfinished)) return
    await supersedeOnce(record, drive)
    if (!isRenewed && (await queueOutdated(record, drive))) isRenewed = true
    else if (await closePass(record, drive)) return
  }
}

/** Those that still wait belong to the next pass, when there is one. */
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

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
import { queueRest } from './queue'
import { takeRun } from './take-run'

/**
 * Goes on by itself. While a pass goes on, it takes up what is queued meanwhile, and this only shows it. What nobody has
 * asked for fails in silence: somebody else may be quicker, or allowed to.
 */
export function drive(r: Stage07Memory, isAsked = true): Result<Stage07View> {
  if (r.working) {
    store.emit(r)
    return store.reply(r)
  }
  let isTaken = false
  const work = { ...workNow('Starting…'), check: null, fix: null }
  return start(store, r, work, {
    async run(job) {
      try {
        await pass(r, job, () => {
          isTaken = true
        })
      } catch (error) {
        r.queue = []
        throw error
      } finally {
        if (job.signal.aborted) r.queue = []
        endFixes(r)
        // Why the packages couldn’t be installed stands nowhere else.
        const hasFailedSetup = r.live?.key === 'setup' && !job.signal.aborted
        r.results = resultsIn(r)
        if (!hasFailedSetup) r.live = null
        r.jobController = null
        r.takingOn = null
      }
    },
    async failed({ stopped, lost: _, ...failure }) {
      if (!stopped && (isAsked || isTaken)) r.error = failure
    },
    ended(stopped) {
      // What is still queued came too late for the pass.
      if (!stopped && r.queue.length) drive(r)
    },
  })
}

async function pass(r: Stage07Memory, job: Job, taken: () => void): Promise<void> {
  const { drive, isNew, left } = await takeRun(r, job)
  taken()
  const isResume = r.queue[0]?.kind === 'resume'
  if (isNew) r.queue = []
  else if (isResume) r.queue.shift()
  if (isNew || isResume) queueRest(r)
  const { beside } = await beginPass(r, drive, isNew ? left : null)
  try {
    await work(r, drive, beside)
  } finally {
    await beside
  }
}

async function work(r: Stage07Memory, drive: Drive, beside: Promise<void>): Promise<void> {
  for (let isRenewed = false; ; ) {
    for (let next = r.queue.shift(); next; next = r.queue.shift()) {
      await runJob(r, drive, next)
      if (isStopped(drive)) return
      store.emit(r)
    }
    await beside
    if (isStopped(drive) || r.checks.some(isUnfinished)) return
    await supersedeOnce(r, drive)
    if (!isRenewed && (await queueOutdated(r, drive))) isRenewed = true
    else if (await closePass(r, drive)) return
  }
}

/** Those that still wait belong to the next pass, when there is one. */
function endFixes(r: Stage07Memory): void {
  const reasons: Partial<Record<FixState['status'], string>> = {
    running: STOPPED_FIX,
    ...(!r.queue.length && { queued: 'Didn’t start: the run stopped.' }),
  }
  for (const [id, fix] of r.fixes) {
    const reason = reasons[fix.status]
    if (reason) r.fixes.set(id, { ...fix, status: 'failed', reason })
  }
}

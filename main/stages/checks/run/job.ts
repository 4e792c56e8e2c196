// Does one job of a pass over the queue: runs a check, or has a finding fixed. Nothing else works in the checkout meanwhile.

import { failureOf } from '../../../core/result'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import { isStopped } from '../../common/work'
import { fingerprint } from '../findings/fingerprint'
import { isOpenFinding } from '../gate'
import type { Stage07Memory } from '../memory'
import type { Stage07Job } from '../records'
import { findingIn, rowOf } from '../rows'
import { store, workOn } from '../store'
import { failCheck, runCheck } from './attempt'
import type { Place } from './context'
import { failFix, runFix } from './fix'
import { prepare } from './prepare'
import { queueCheck } from './queue'

/**
 * What goes wrong in the job itself ends up in the record. Throws when the pass is stopped, and when the checkout can't be prepared, since
 * no other job could run there either.
 */
export async function runJob(record: Stage07Memory, drive: Drive, job: Stage07Job): Promise<void> {
  const findingId = job.kind === 'fix' ? job.findingId : null
  const row = job.kind === 'check' ? rowOf(record, job.key) : findingId && findingIn(record, findingId)?.row
  if (!row) return

  const controller = new AbortController()
  record.jobController = controller
  const jobDrive = { ...drive, signal: AbortSignal.any([drive.signal, controller.signal]) }
  workOn(record, { check: row.def.key, fix: findingId })
  // The service is asked whether the run is still ours while the checkout is prepared.
  const claimCheck = drive.check()
  claimCheck.catch(() => {})
  const work = (place: Place) =>
    findingId ? fixAndConfirm(record, jobDrive, place, findingId) : runCheck(record, jobDrive, place, row)

  try {
    await inCheckout(store, record, jobDrive, async tree => {
      const place = await prepare(record, jobDrive, tree, { installs: !findingId })
      await claimCheck
      await work(place).catch(error => {
        if (isStopped(jobDrive)) throw error
        record.error = failureOf(error)
        if (findingId) failFix(record, drive, findingId, record.error)
        else failCheck(record, row, record.error.message)
      })
    })
  } catch (error) {
    // When only this fix was stopped, and before it had begun, the pass goes on as if nobody had asked for it.
    if (!findingId || drive.signal.aborted || !controller.signal.aborted) throw error
    record.fixes.delete(findingId)
  } finally {
    record.jobController = null
  }
}

/** A check that takes no longer than this runs again after every single fix. */
const SHORT_MS = 60_000

/**
 * Has a finding fixed, and queues the checks that have reported it. One fix often mends several findings, and each fix costs money. So a
 * quick check runs again before the next fix. The LLM review costs money itself: it runs after all fixes, as do checks that take long.
 */
async function fixAndConfirm(
  record: Stage07Memory,
  drive: Drive,
  place: Place,
  findingId: string,
): Promise<void> {
  if (!(await runFix(record, drive, place, findingId))) return
  // The fix may have mended what kept packages from being installed, in whichever file that was.
  record.failedInstalls.clear()
  const fixedPrint = fingerprint(findingIn(record, findingId)!.finding)
  for (const { def, durationMs, findings } of record.checks) {
    // Several checks may have found the same problem.
    const hasReported = findings.some(each => isOpenFinding(each) && fingerprint(each) === fixedPrint)
    if (!hasReported) continue
    const isShort = def.key !== 'llm_review' && durationMs !== null && durationMs < SHORT_MS
    queueCheck(record, def.key, { isNext: isShort })
  }
}

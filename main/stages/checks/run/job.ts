// One job of a pass: a check, or the fix of a finding, with the checkout's folder to itself.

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

/** What goes wrong in the job is its result. Throws when the folder can't be got ready: then nothing else can run either. */
export async function runJob(record: Stage07Memory, drive: Drive, job: Stage07Job): Promise<void> {
  const fix = job.kind === 'fix' ? job.findingId : null
  const row = job.kind === 'check' ? rowOf(record, job.key) : fix && findingIn(record, fix)?.row
  if (!row) return
  const controller = new AbortController()
  record.jobController = controller
  const own = { ...drive, signal: AbortSignal.any([drive.signal, controller.signal]) }
  workOn(record, { check: row.def.key, fix })
  const claimCheck = drive.check()
  claimCheck.catch(() => {})
  const work = (place: Place) => (fix ? mend(record, own, place, fix) : runCheck(record, own, place, row))
  try {
    await inCheckout(store, record, own, async tree => {
      const place = await prepare(record, own, tree, { installs: !fix })
      await claimCheck
      await work(place).catch(error => {
        if (isStopped(own)) throw error
        record.error = failureOf(error)
        if (fix) failFix(record, drive, fix, record.error)
        else failCheck(record, row, record.error.message)
      })
    })
  } catch (error) {
    // Only this job was stopped, before it had begun.
    if (!fix || drive.signal.aborted || !controller.signal.aborted) throw error
    record.fixes.delete(fix)
  } finally {
    record.jobController = null
  }
}

/** How long a check may have taken that looks between two fixes. */
const SHORT_MS = 60_000

/**
 * One fix often mends several findings, and each costs money. So the check looks again before the next, but for the review, which
 * costs money itself, and those that take long: they see all fixes together.
 */
async function mend(record: Stage07Memory, drive: Drive, place: Place, findingId: string): Promise<void> {
  if (!(await runFix(record, drive, place, findingId))) return
  // The fix may have mended what kept packages from being installed, in whichever file that was.
  record.failedInstalls.clear()
  const mended = fingerprint(findingIn(record, findingId)!.finding)
  for (const { def, durationMs, findings } of record.checks) {
    // Several checks may have found the same.
    if (!findings.some(each => isOpenFinding(each) && fingerprint(each) === mended)) continue
    const isShort = def.key !== 'llm_review' && durationMs !== null && durationMs < SHORT_MS
    queueCheck(record, def.key, { isNext: isShort })
  }
}

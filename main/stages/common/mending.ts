// An agent that mends what a run has found works on that run, though it has ended: everybody sees so, and nobody else begins
// with the same. Where its computer falls silent, the service ends that by itself.

import { TAKEN_OVER } from '../../../common/refusals'
import { device } from '../../core/device'
import { newFailure } from '../../core/result'
import { inTime, unlessAborted } from '../../core/time-limit'
import { claimDrive, driveMark, endDrive, getRun, inDrive, keepDrive, outboxOf } from '../../session'
import { SIGN_MS } from './drive'
import { elsewhereOf, isInUse, newestRun, type StageRecord } from './record'
import { type Job, SOON_MS } from './work'

const ELSEWHERE = newFailure('driven_elsewhere', 'Another computer is already fixing this.')

/** Until the job is over. It loses the run when another computer was quicker. */
export async function mendRun(record: StageRecord, job: Job): Promise<void> {
  const run = newestRun(record)
  if (!run) return
  let mark: string | null = null
  const claim = async () => {
    // How the run has ended would be refused behind the claim.
    await outboxOf(record.project.id, record.stage.number).flush()
    const claimed = await claimDrive(run.id, { device: device(), mends: true })
    if (claimed.ok) mark = driveMark(claimed.data)
    if (claimed.ok || claimed.error.code !== 'conflict') return
    // An older service only knows runs that are open.
    const now = await getRun(run.id)
    if (now.ok && elsewhereOf({ runs: [now.data] })) job.lose(ELSEWHERE)
  }
  const keep = async () => {
    const kept = await inDrive(mark, () => keepDrive(run.id))
    // This computer has slept, and was taken for gone.
    if (!kept.ok && kept.error.code === TAKEN_OVER) await claim()
  }
  const sign = setInterval(() => {
    if (!isInUse(record)) clearInterval(sign)
    else if (mark) void keep()
  }, SIGN_MS).unref()
  const claimed = claim()
  job.atEnd(async () => {
    clearInterval(sign)
    await claimed
    if (mark) await inDrive(mark, () => endDrive(run.id))
  })
  // A network that swallows requests holds nobody up. What is answered later counts all the same.
  await unlessAborted(job.signal, inTime(SOON_MS, claimed))
}

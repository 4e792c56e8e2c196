// When an agent fixes what a run has found, this computer claims that run, though it has ended. So everybody sees that it is
// being fixed, and nobody else begins with the same. The service ends the claim of a computer that falls silent.

import { TAKEN_OVER } from '../../../common/refusals'
import { device } from '../../core/device'
import { newFailure } from '../../core/result'
import { inTime, unlessAborted } from '../../core/time-limit'
import { claimDrive, driveMark, endDrive, getRun, inDrive, keepDrive, outboxOf } from '../../session'
import { SIGN_MS } from './drive'
import { elsewhereOf, isInUse, newestRun, type StageRecord } from './record'
import { type Job, SOON_MS } from './work'

const ELSEWHERE = newFailure('driven_elsewhere', 'Another computer is already fixing this.')

/** Claims the newest run until the job is over. When another computer was quicker, the job ends. */
export async function mendRun(record: StageRecord, job: Job): Promise<void> {
  const run = newestRun(record)
  if (!run) return
  /** Stands for the claim in what is sent to the service. Null: the run isn't claimed. */
  let mark: string | null = null

  const claim = async () => {
    // The service would refuse the end of the run if it came after the claim.
    await outboxOf(record.project.id, record.stage.number).flush()
    const claimed = await claimDrive(run.id, { device: device(), mends: true })
    if (claimed.ok) mark = driveMark(claimed.data)
    if (claimed.ok || claimed.error.code !== 'conflict') return
    const currentRun = await getRun(run.id)
    if (currentRun.ok && elsewhereOf({ runs: [currentRun.data] })) job.lose(ELSEWHERE)
  }

  const keep = async () => {
    const kept = await inDrive(mark, () => keepDrive(run.id))
    // While this computer slept, the service has taken it for gone, and has ended the claim.
    if (!kept.ok && kept.error.code === TAKEN_OVER) await claim()
  }

  const timer = setInterval(() => {
    if (!isInUse(record)) clearInterval(timer)
    else if (mark) void keep()
  }, SIGN_MS).unref()

  const claimed = claim()
  job.atEnd(async () => {
    clearInterval(timer)
    await claimed
    if (mark) await inDrive(mark, () => endDrive(run.id))
  })
  // The work doesn't wait long for a service that is away. An answer that comes later counts all the same.
  await unlessAborted(job.signal, inTime(SOON_MS, claimed))
}

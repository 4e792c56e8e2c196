// The end of a pass, which is one go over the queue of checks and fixes: its results are written down, and the run
// waits for people or is done.

import { currentCode } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { completeRun } from '../../common/runs'
import { gateReasons, isOpenButForCode, noteCode } from '../gate'
import type { Stage07Memory } from '../memory'
import { workedSince } from '../rounds'
import { store, workOn } from '../store'
import { startTestDeployment } from '../test-deployment'
import { totalCost } from '../view'
import { writeBuildResult } from './document'
import { queueCheck } from './queue'

/**
 * The checks whose results are of older code, as after a fix. The LLM review is left out: it costs money, and reads the
 * changes in its next round.
 */
export const outdatedChecks = ({ checks, code: currentCode }: Pick<Stage07Memory, 'checks' | 'code'>) =>
  checks.filter(({ def, code }) => def.key !== 'llm_review' && code !== null && code !== currentCode)

/**
 * Queues the checks whose results are of older code. Answers whether there are any. After a stopped fix nothing is
 * queued, since the user isn't done with the code.
 */
export async function queueOutdated(record: Stage07Memory, { env }: Drive): Promise<boolean> {
  record.code = (await currentCode(targetOf(record), { env })).code
  if (record.leftFiles.length) return false
  const outdated = outdatedChecks(record)
  for (const { def } of outdated) queueCheck(record, def.key)
  return outdated.length > 0
}

/** Answers whether the run is closed. It isn't when something was queued meanwhile: then the pass goes on. */
export async function closePass(record: Stage07Memory, drive: Drive): Promise<boolean> {
  const { run, env } = drive
  workOn(record, { activity: 'Writing Build-result.md…', check: null, fix: null })
  await drive.check()
  // Waits as long as the service can't be reached.
  await store.delivered(record, drive.signal)
  // Without open findings the stage may be approved by itself, with nobody looking at the code before.
  const current = isOpenButForCode(record) ? await currentCode(targetOf(record), { env }) : null
  if (current) noteCode(record, current)
  await writeBuildResult(record, { run, env })
  if (record.queue.length) return false

  // A merge would bring some files in another form than the checks have seen, or files that nobody has committed: half of a stopped fix,
  // or the user's own work. A person has to decide about those.
  const hasDoubtfulFiles =
    current !== null &&
    (current.differs || current.pending.length > 0 || current.usersFiles.some(({ asks }) => asks))
  await completeRun(store, record, run, {
    status: gateReasons(record).length || hasDoubtfulFiles ? 'needs_review' : 'done',
    since: workedSince(record),
    costUsd: totalCost(record),
    outputs: ownVersions(record.stage.number, [record.buildResult]),
    merged: () => startTestDeployment(record.project.id),
  })
  return true
}

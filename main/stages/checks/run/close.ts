// The end of a pass: what it came to is written down, and the run goes on to people or to the next stage.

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
 * A fix has changed the code that other checks had passed. The review has rounds of its own, and costs money. Whoever has
 * stopped a fix isn't done with the code yet. False: all results are of the code as it is now.
 */
export async function queueOutdated(record: Stage07Memory, { env }: Drive): Promise<boolean> {
  record.code = (await currentCode(targetOf(record), { env })).code
  if (record.leftFiles.length) return false
  const outdated = record.checks.filter(
    ({ def, code }) => def.key !== 'llm_review' && code !== null && code !== record.code,
  )
  for (const { def } of outdated) queueCheck(record, def.key)
  return outdated.length > 0
}

/** False: something was asked for meanwhile, so the run goes on. */
export async function closePass(record: Stage07Memory, drive: Drive): Promise<boolean> {
  const { run, env } = drive
  workOn(record, { activity: 'Writing Build-result.md…', check: null, fix: null })
  await drive.check()
  // This waits for a service that is away.
  await store.delivered(record, drive.signal)
  // The gate may open by itself now: nobody looks again.
  const now = isOpenButForCode(record) ? await currentCode(targetOf(record), { env }) : null
  if (now) noteCode(record, now)
  await writeBuildResult(record, { run, env })
  if (record.queue.length) return false
  await completeRun(store, record, run, {
    // A person decides about files that a merge brings otherwise than the checks have seen them, and about those that nobody has
    // committed: half of a stopped fix, or the user's own.
    status: gateReasons(record).length || now?.differs || now?.pending.length ? 'needs_review' : 'done',
    since: workedSince(record),
    costUsd: totalCost(record),
    outputs: ownVersions(record.stage.number, [record.buildResult]),
    merged: () => startTestDeployment(record.project.id),
  })
  return true
}

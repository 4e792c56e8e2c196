// Who works on a run. The service lets one computer win; this one works on while it is that one, and hears within
// seconds when it isn't any more.

import { mayPass } from '../../core/may-pass'
import type { Env } from '../../core/platform'
import { about, Failed, fail } from '../../core/result'
import { noteWork } from '../../core/work-guard'
import { assertToolsReady } from '../../integrations'
import { driveRun } from '../../pipeline'
import {
  driveAs,
  driveEnd,
  driveMark,
  endDrive,
  isMissingRoute,
  keepDrive,
  outboxOf,
  stageEnv,
  startRun,
} from '../../session'
import type { Run } from '../../session/records'
import { runToTake } from '../starters'
import { isInUse, newestRun, type StageRecord } from './record'
import { isOpen, put } from './runs'
import { runsOf } from './store'
import type { Job } from './work'

export interface Drive extends Job {
  run: Run
  /** For the stage's programs. */
  env: Env
  /**
   * Throws when the run was canceled or taken over. Asked before what the service doesn't see: a commit, a message to
   * others, a change on a host. `sure` also throws when the service can't be asked.
   */
  check(sure?: boolean): Promise<void>
  /** When the service has last said that the run is ours. */
  heardAt?(): number
}

export const SIGN_MS = 15_000

/** Goes on in the newest run when it is open and `takes` says so, else in a new one. */
export async function claim(
  record: StageRecord,
  job: Job,
  takes: (newest: Run) => boolean,
  params: Record<string, unknown>,
): Promise<Drive> {
  const { project, stage } = record
  const only = runToTake()
  const flushAndList = async () => {
    // What was written before would be refused behind the claim.
    await outboxOf(project.id, stage.number).flush()
    return runsOf(project, stage)
  }
  const [env, listed] = await Promise.all([stageEnv(project.id, stage.number), flushAndList()])
  job.signal.throwIfAborted()
  if (listed.ok) record.runs = listed.data
  const newest = newestRun(record)
  const isThere = newest !== null && isOpen(newest)
  if (only && !(isThere && newest.id === only)) job.lose()
  job.signal.throwIfAborted()
  const open = isThere && (only || takes(newest)) ? newest : null
  const claimed = await driveRun(open, async device => {
    if (only) return fail('conflict', 'Somebody has stopped this run.')
    const ask = () => startRun(project.id, stage.number, { trigger: 'user', device, inputs: { params } })
    const started = await ask()
    // A tool that didn't answer some time ago may do so again.
    const held = !started.ok && started.error.code === 'integration_unreachable'
    return held && !(await assertToolsReady(stage)) ? ask() : started
  })
  if (!claimed.ok) {
    if (only) job.lose()
    const what = open ? `claim run #${open.number}` : 'start a run'
    throw new Failed(about(claimed.error, `Couldn’t ${what}: ${claimed.error.message}`))
  }
  driveAs(driveMark(claimed.data.run), job.lose)
  if (claimed.data.closed) put(record, claimed.data.closed)
  const run = put(record, claimed.data.run)
  record.driving = run.id
  noteWork()
  let heardAt = Date.now()
  const keep = async () => {
    // The computer may sleep before the answer is read.
    const asked = Date.now()
    const kept = await keepDrive(run.id)
    if (kept.ok) heardAt = asked
    return kept
  }
  const sign = setInterval(() => {
    // Nothing follows on work that the end of the application has stopped, or another user.
    if (isInUse(record)) void keep()
    else clearInterval(sign)
  }, SIGN_MS).unref()
  job.atEnd(async waitsFor => {
    clearInterval(sign)
    record.driving = null
    const ended = await endDrive(run.id, waitsFor)
    // Once the service is back, the run would count as cut off.
    if (!ended.ok && mayPass(ended.error)) {
      outboxOf(project.id, stage.number).post({ method: 'DELETE', path: driveEnd(run.id, waitsFor) })
    }
  })
  return {
    ...job,
    run,
    env,
    heardAt: () => heardAt,
    async check(sure = false) {
      const kept = await keep()
      job.signal.throwIfAborted()
      if (sure && !kept.ok && !isMissingRoute(kept)) {
        throw new Error(`Couldn’t ask whether the run is still ours: ${kept.error.message}`)
      }
    },
  }
}

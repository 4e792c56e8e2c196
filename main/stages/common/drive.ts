// Claims a run for this computer, so that no other works on it at the same time. Whoever has lost the claim hears of it
// within seconds, and stops.

import { mayPass } from '../../core/may-pass'
import type { Env } from '../../core/platform'
import { about, Failed, fail, type Result } from '../../core/result'
import { noteWork } from '../../core/work-guard'
import { assertToolsReady } from '../../integrations'
import { driveRun } from '../../pipeline'
import {
  driveAs,
  driveEnd,
  driveMark,
  endDrive,
  keepDrive,
  outboxOf,
  stageEnv,
  startRun,
} from '../../session'
import type { Run } from '../../session/records'
import { runToTake } from '../starters'
import { isInUse, newestRun, type StageRecord } from './record'
import { isOpen, putRun } from './runs'
import { runsOf } from './store-loading'
import type { Job } from './work'

/** Work on a run that this computer has claimed. */
export interface Drive extends Job {
  run: Run
  /** The environment for the stage's programs. */
  env: Env
  /**
   * Throws when the run was canceled or taken over. To be asked before anything that the service doesn't see: a commit,
   * a message to others, a change on a host. `needsAnswer` also throws when the service can't be asked.
   */
  check(options?: { needsAnswer?: boolean }): Promise<void>
  /** The time, in milliseconds, at which the service last confirmed that the run is ours. */
  heardAt?(): number
}

/** How often the service hears that this computer still works on the run. */
export const SIGN_MS = 15_000

/** Claims the newest run when it is open and `fits` agrees, else a new one with these parameters. */
export async function claim(
  record: StageRecord,
  job: Job,
  fits: (newest: Run) => boolean,
  params: Record<string, unknown>,
): Promise<Drive> {
  const { project, stage } = record
  // Set when somebody wants this very run to go on here, and no other.
  const wantedRunId = runToTake()

  const flushAndList = async () => {
    // The service would refuse what was written before the claim if it came after it.
    await outboxOf(project.id, stage.number).flush()
    return runsOf(project, stage)
  }
  const [env, listed] = await Promise.all([stageEnv(project.id, stage.number), flushAndList()])
  job.signal.throwIfAborted()
  if (listed.ok) record.runs = listed.data

  const newest = newestRun(record)
  const openRun = newest && isOpen(newest) ? newest : null
  if (wantedRunId && openRun?.id !== wantedRunId) job.lose()
  job.signal.throwIfAborted()

  const proposed = openRun && (wantedRunId || fits(openRun)) ? openRun : null
  const claimed = await driveRun(proposed, async device =>
    wantedRunId ? fail('conflict', 'Somebody has stopped this run.') : startNewRun(record, device, params),
  )
  if (!claimed.ok) {
    if (wantedRunId) job.lose()
    const action = proposed ? `claim run #${proposed.number}` : 'start a run'
    throw new Failed(about(claimed.error, `Couldn’t ${action}: ${claimed.error.message}`))
  }

  // What this work sends from now on names the claim. The service refuses it once another computer has the run.
  driveAs(driveMark(claimed.data.run), job.lose)
  // The proposed run had ended meanwhile, and a new one has taken its place.
  if (claimed.data.closed) putRun(record, claimed.data.closed)
  const run = putRun(record, claimed.data.run)
  record.drivenRunId = run.id
  // Written down, so that the run doesn't count as running for ever if the application dies.
  noteWork()
  return { ...job, run, env, ...keepClaim(record, run, job) }
}

async function startNewRun(
  { project, stage }: StageRecord,
  device: string,
  params: Record<string, unknown>,
): Promise<Result<Run>> {
  const ask = () => startRun(project.id, stage.number, { trigger: 'user', device, inputs: { params } })
  const started = await ask()
  // The service refuses a run while one of the stage's tools doesn't answer. It may do so again by now.
  const isHeldByTool = !started.ok && started.error.code === 'integration_unreachable'
  return isHeldByTool && !(await assertToolsReady(stage)) ? ask() : started
}

/** Tells the service every few seconds that this computer works on the run, until the job has ended. */
function keepClaim(record: StageRecord, run: Run, job: Job): Pick<Drive, 'check' | 'heardAt'> {
  const { project, stage } = record
  let heardAt = Date.now()
  const keep = async () => {
    // The time of the question counts: the computer may sleep before the answer is read.
    const askedAt = Date.now()
    const kept = await keepDrive(run.id)
    if (kept.ok) heardAt = askedAt
    return kept
  }

  const timer = setInterval(() => {
    // Work that ends with the application, or with its user, never calls `atEnd`.
    if (isInUse(record)) void keep()
    else clearInterval(timer)
  }, SIGN_MS).unref()

  job.atEnd(async waitsFor => {
    clearInterval(timer)
    record.drivenRunId = null
    const ended = await endDrive(run.id, waitsFor)
    // It has to arrive later, since the run would count as cut off otherwise.
    if (!ended.ok && mayPass(ended.error)) {
      outboxOf(project.id, stage.number).post({ method: 'DELETE', path: driveEnd(run.id, waitsFor) })
    }
  })

  return {
    heardAt: () => heardAt,
    async check({ needsAnswer = false } = {}) {
      const kept = await keep()
      job.signal.throwIfAborted()
      if (needsAnswer && !kept.ok) {
        throw new Error(`Couldn’t ask whether the run is still ours: ${kept.error.message}`)
      }
    },
  }
}

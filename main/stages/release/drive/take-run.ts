// Finds the run whose log a release is written into. Usually that is a run of this stage, claimed by one computer at a time. A rollback has
// to work also while the stage is locked or in its next iteration: it has no run of its own, and borrows that of an earlier release.

import { getRunLogsAfter, stageEnv } from '../../../session'
import type { Run } from '../../../session/records'
import { type DeployingRun, stayConnected } from '../../common/deploying/journey'
import { signedRun } from '../../common/deploying/signs'
import { claim } from '../../common/drive'
import { newestRun } from '../../common/record'
import { tellSoon } from '../../common/runs'
import type { Job } from '../../common/work'
import type { Stage10Memory } from '../memory'
import { eventChunk, eventIn } from '../record/log'
import { liveRelease } from '../record/versions'
import type { ReleaseMode, Stage10Event } from '../records'
import { store } from '../store'

export type Releasing = DeployingRun<Stage10Event>

/**
 * Finds the run for a release, and claims it unless it is borrowed. `mode` is "rollback" also when the live version goes out once more
 * while the stage waits for the next one: that one's run stays free.
 */
export async function takeRun(record: Stage10Memory, job: Job, mode: ReleaseMode): Promise<Releasing> {
  await stayConnected(record, job)
  if (mode === 'rollback') return borrowRun(record, job)

  const mayTake = ({ status }: Run) => status === 'queued'
  const { run, env, check, heardAt } = await claim(record, job, mayTake, { release: mode })
  const tell = (event: Stage10Event) => store.log(record, run, [eventChunk(event)])
  // While the service can't say whose the run is, nothing may change on a production server: so `check` needs an answer.
  return {
    ...job,
    run,
    env,
    isBorrowed: false,
    check: () => check({ needsAnswer: true }),
    heardAt,
    tell,
    // Others see by the claim which computer is at work.
    begins: () => {},
  }
}

/** Nobody can claim a borrowed run. Instead, this computer leaves signs in the run's log, by which others see that it is at work. */
async function borrowRun(record: Stage10Memory, job: Job): Promise<Releasing> {
  const { project, stage, deployments } = record
  const [newest] = deployments
  // A rollback that was interrupted goes on in the log in which it began: the computer that began it may wake up, and has to see that.
  const openRollback = newest?.rollbackTargetDeploymentId && newest.result !== 'succeeded' ? newest : null
  // Else the live release's run is used, or that of the newest release that has one.
  const runIds = [openRollback, liveRelease(record)?.deployment, ...deployments].flatMap(
    deployment => deployment?.runIds.at(-1) ?? [],
  )
  const id = runIds[0] ?? newestRun(record)?.id
  if (!id) throw new Error('No run tells of a release that could be rolled back.')

  // The record may lack runs of earlier iterations. To write into their logs, the id is enough.
  const run = record.runs.find(each => each.id === id) ?? ({ id } as Run)
  const tell = (event: Stage10Event) => store.log(record, run, [eventChunk(event)])
  const lastReadLine = record.readUpTo[id] ?? 0
  const signed = signedRun(record, job, {
    tell: sign => tell({ type: 'sign', ...sign }),
    delivered: () => tellSoon(store, record),
    readLog: () => getRunLogsAfter(id, lastReadLine, 'system'),
    eventIn,
  })
  return { ...job, run, env: await stageEnv(project.id, stage.number), isBorrowed: true, tell, ...signed }
}

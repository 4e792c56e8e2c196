// The run that a release is told in. A rollback has none of its own: the stage may be locked by then, or in its next iteration, and
// goes back all the same.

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

export async function takeRun(record: Stage10Memory, job: Job, mode: ReleaseMode): Promise<Releasing> {
  await stayConnected(record, job)
  if (mode === 'rollback') return borrowRun(record, job)
  const takes = ({ status }: Run) => status === 'queued'
  const { run, env, check, heardAt } = await claim(record, job, takes, { release: mode })
  const tell = (event: Stage10Event) => store.log(record, run, [eventChunk(event)])
  // Nothing may change on a production server while it can't be told whose it is.
  return {
    ...job,
    run,
    env,
    isBorrowed: false,
    check: () => check({ needsAnswer: true }),
    heardAt,
    tell,
    begins: () => {},
  }
}

async function borrowRun(record: Stage10Memory, job: Job): Promise<Releasing> {
  const { project, stage, deployments } = record
  const [newest] = deployments
  // A way back that is gone on with is told of where it began: the computer that began it may wake up again.
  const begun = newest?.rollbackTargetDeploymentId && newest.result !== 'succeeded' ? newest : null
  const told = [begun, liveRelease(record)?.deployment, ...deployments].flatMap(
    deployment => deployment?.runIds.at(-1) ?? [],
  )
  const id = told[0] ?? newestRun(record)?.id
  if (!id) throw new Error('No run tells of a release that could be rolled back.')
  const run = record.runs.find(each => each.id === id) ?? ({ id } as Run)
  const tell = (event: Stage10Event) => store.log(record, run, [eventChunk(event)])
  const read = record.readUpTo[id] ?? 0
  const signed = signedRun(record, job, {
    tell: sign => tell({ type: 'sign', ...sign }),
    delivered: () => tellSoon(store, record),
    readLog: () => getRunLogsAfter(id, read, 'system'),
    eventIn,
  })
  return { ...job, run, env: await stageEnv(project.id, stage.number), isBorrowed: true, tell, ...signed }
}

// Finds the run whose log a deployment is written into. Usually that is a run of this stage, claimed by one computer at a time.
// The preview of a merged phase comes before the stage may have runs: it borrows the implementation's run, in which other work
// may go on.

import { stageOfKind } from '../../../../common/stage-kinds'
import { getRunLogsWhere, stageEnv } from '../../../session'
import type { Run } from '../../../session/records'
import { type DeployingRun, stayConnected } from '../../common/deploying/journey'
import { signedRun } from '../../common/deploying/signs'
import { claim } from '../../common/drive'
import { newestRun } from '../../common/record'
import { tellSoon } from '../../common/runs'
import { runsOf } from '../../common/store-loading'
import type { Job } from '../../common/work'
import type { Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { borrowedKey, eventChunk, eventIn } from '../record/log'
import type { DriveMode, Stage08Event } from '../records'
import { store } from '../store'

export type Deploying = DeployingRun<Stage08Event>

export async function takeRun(
  record: Stage08Memory,
  job: Job,
  mode: DriveMode,
  trigger: 'user' | 'auto',
): Promise<Deploying> {
  await stayConnected(record, job)
  // Until testing is approved, there are only previews.
  if (isEarly(record)) return borrowRun(record, job)

  const knownRun = newestRun(record)
  const mayTake = ({ id, status }: Run) => {
    // A deployment that begins by itself gives way when anybody else has changed the run.
    if (trigger === 'auto' && (id !== knownRun?.id || status !== knownRun.status)) {
      throw new Error('Somebody else has begun with it.')
    }
    return status === 'queued'
  }
  const { run, env, check, heardAt } = await claim(record, job, mayTake, { deploy: mode })
  const tell = (event: Stage08Event) => store.log(record, run, [eventChunk(event, { isBorrowed: false })])
  // Others see by the claim which computer works on the run, so nothing has to be told when the deployment begins.
  return { ...job, run, env, isBorrowed: false, check: () => check(), heardAt, tell, begins: () => {} }
}

async function borrowRun(record: Stage08Memory, job: Job): Promise<Deploying> {
  const { project, stage } = record
  const implementation = stageOfKind(project.stages, 'implementation')
  if (!implementation) {
    throw new Error('This project’s template has no implementation stage to deploy a phase from.')
  }
  const [env, runs] = await Promise.all([stageEnv(project.id, stage.number), runsOf(project, implementation)])
  if (!runs.ok) throw new Error(`Couldn’t read the implementation stage’s runs: ${runs.error.message}`)
  const run = runs.data.at(-1)
  if (!run) throw new Error('The implementation stage has no run to keep the deployment’s log in.')
  const tell = (event: Stage08Event) => store.log(record, run, [eventChunk(event, { isBorrowed: true })])
  const signed = signedRun(record, job, {
    tell: sign => tell({ type: 'sign', ...sign }),
    delivered: () => tellSoon(store, record),
    readLog: id => getRunLogsWhere(run.id, { stream: 'system', toolInvocationId: borrowedKey(id) }),
    eventIn,
  })
  return { ...job, run, env, tell, isBorrowed: true, ...signed }
}

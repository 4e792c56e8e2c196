// The run that a release is told in. A rollback has none of its own: the stage may be locked by then, or in its next iteration, and
// goes back all the same.

import { stageEnv } from '../../../session'
import type { Run } from '../../../session/records'
import type { DeployingRun } from '../../common/deploying/journey'
import { leaveSigns } from '../../common/deploying/signs'
import { claim } from '../../common/drive'
import { newestRun } from '../../common/record'
import type { Job } from '../../common/work'
import type { Stage10Memory } from '../memory'
import { eventChunk } from '../record/log'
import { liveRelease } from '../record/versions'
import type { ReleaseMode, Stage10Event } from '../records'
import { store } from '../store'

export type Releasing = DeployingRun<Stage10Event>

export async function takeRun(r: Stage10Memory, job: Job, mode: ReleaseMode): Promise<Releasing> {
  if (mode === 'rollback') return borrowRun(r, job)
  const { run, env, check } = await claim(r, job, ({ status }) => status === 'queued', { release: mode })
  const tell = (event: Stage10Event) => store.log(r, run, [eventChunk(event)])
  // Nothing may change on a production server while it can't be told whose it is.
  return { ...job, run, env, isBorrowed: false, check: () => check(true), tell, begins: () => {} }
}

const TOLD_MS = 5000

async function borrowRun(r: Stage10Memory, job: Job): Promise<Releasing> {
  const { project, stage, deployments } = r
  const told = [liveRelease(r)?.deployment, ...deployments].flatMap(
    deployment => deployment?.runIds.at(-1) ?? [],
  )
  const id = told[0] ?? newestRun(r)?.id
  if (!id) throw new Error('No run tells of a release that could be rolled back.')
  const run = r.runs.find(each => each.id === id) ?? ({ id } as Run)
  const tell = (event: Stage10Event) => store.log(r, run, [eventChunk(event)])
  return {
    ...{ ...job, run, env: await stageEnv(project.id, stage.number), isBorrowed: true, tell },
    begins(deploymentId) {
      const delivered = () => store.delivered(r, AbortSignal.timeout(TOLD_MS)).catch(() => {})
      const since = new Date().toISOString()
      leaveSigns(r, job, { deploymentId, since }, sign => tell({ type: 'sign', ...sign }), delivered)
    },
    // Whoever rolls back later makes a newer deployment, which is looked for before each step.
    check: async () => job.signal.throwIfAborted(),
  }
}

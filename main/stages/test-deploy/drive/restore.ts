// After a deployment that was cut off, perhaps by a crash: where it had stopped the live version for a new one that never
// answered, nothing answers at the address. So the live version is started again, before anybody asks for it.

import { getShellEnv } from '../../../core/process'
import type { Run } from '../../../session/records'
import { isInUse, workNow } from '../../common/record'
import { isIdle, start } from '../../common/work'
import type { Stage08Memory } from '../memory'
import { isLiveStopped, runsOfDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { eventChunk } from '../record/log'
import { phaseOf } from '../record/phase'
import type { Stage08Event } from '../records'
import { store } from '../store'
import { journeyOf } from './context'
import { putBack } from './ends'

/** Deployments for which it was tried: a host that is away would be asked whenever somebody looks. */
const tried = new Set<string>()

/** By the work itself, which may have had no way to tell the others. */
export const noteRestored = (deploymentId: string): void => void tried.add(deploymentId)

const ACTIVITY = 'Starting the previous version again…'
const PATIENCE_MS = 120_000

/** A user who goes on with the deployment doesn't have to ask twice. */
export async function afterRestoring(record: Stage08Memory): Promise<void> {
  if (record.working?.activity === ACTIVITY) await isIdle(record, PATIENCE_MS)
}

/** Whether it has begun. */
export function restoreLive(record: Stage08Memory): boolean {
  const [deployment] = record.deployments
  const plan = planOf(record)
  const { host, checkout } = record
  if (!deployment || !plan || !host || !checkout || isInUse(record) || tried.has(deployment.id)) return false
  const [run] = runsOfDeployment(record, deployment)
  if (phaseOf(record) !== 'interrupted' || !isLiveStopped(plan, deployment) || !run) return false
  tried.add(deployment.id)
  const isBorrowed = !record.runs.some(({ id }) => id === run)
  start(
    store,
    record,
    { ...workNow(ACTIVITY), step: null },
    {
      async run(job) {
        const told = { id: run } as Run
        const tell = (event: Stage08Event) => store.log(record, told, [eventChunk(event, isBorrowed)])
        const deploying = {
          ...job,
          run: told,
          env: await getShellEnv(),
          isBorrowed,
          check: async () => {},
          begins: () => {},
          tell,
        }
        await putBack(journeyOf(record, deploying, deployment, plan, checkout))
      },
      async failed({ stopped: _, lost: __, ...failure }) {
        record.error = failure
      },
    },
  )
  return true
}

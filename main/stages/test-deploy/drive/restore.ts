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
export async function afterRestoring(r: Stage08Memory): Promise<void> {
  if (r.working?.activity === ACTIVITY) await isIdle(r, PATIENCE_MS)
}

/** Whether it has begun. */
export function restoreLive(r: Stage08Memory): boolean {
  const [deployment] = r.deployments
  const plan = planOf(r)
  const { host, checkout } = r
  if (!deployment || !plan || !host || !checkout || isInUse(r) || tried.has(deployment.id)) return false
  const [run] = runsOfDeployment(r, deployment)
  if (phaseOf(r) !== 'interrupted' || !isLiveStopped(plan, deployment) || !run) return false
  tried.add(deployment.id)
  const isBorrowed = !r.runs.some(({ id }) => id === run)
  start(
    store,
    r,
    { ...workNow(ACTIVITY), step: null },
    {
      async run(job) {
        const told = { id: run } as Run
        const tell = (event: Stage08Event) => store.log(r, told, [eventChunk(event, isBorrowed)])
        const deploying = {
          ...job,
          run: told,
          env: await getShellEnv(),
          isBorrowed,
          check: async () => {},
          begins: () => {},
          tell,
        }
        await putBack(journeyOf(r, deploying, deployment, plan, checkout))
      },
      async failed({ stopped: _, lost: __, ...failure }) {
        r.error = failure
      },
    },
  )
  return true
}

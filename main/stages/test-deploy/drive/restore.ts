// A deployment may have stopped the live version to make room for a new one, and then been interrupted, perhaps by a crash. Then
// nothing answers at the address, so the live version is started again without anybody asking for it.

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

/**
 * Ids of deployments for which this was tried. Without it, a host that is away would be asked whenever somebody looks at the
 * stage.
 */
const triedIds = new Set<string>()

/** The deployment has started the live version again itself before it ended. The service may not have heard of that. */
export const noteRestored = (deploymentId: string): void => void triedIds.add(deploymentId)

const ACTIVITY = 'Starting the previous version again…'
const LONGEST_WAIT_MS = 120_000

/** Waits until the live version is started again. Otherwise a user who goes on with the deployment would be told to try later. */
export async function afterRestoring(record: Stage08Memory): Promise<void> {
  if (record.working?.activity === ACTIVITY) await isIdle(record, LONGEST_WAIT_MS)
}

/** Starts the live version again where a deployment has left it stopped. Answers whether that has begun. */
export function restoreLive(record: Stage08Memory): boolean {
  const [deployment] = record.deployments
  const plan = planOf(record)
  const { host, checkout } = record
  if (!deployment || !plan || !host || !checkout || isInUse(record) || triedIds.has(deployment.id)) {
    return false
  }
  const [run] = runsOfDeployment(record, deployment)
  if (phaseOf(record) !== 'interrupted' || !isLiveStopped(plan, deployment) || !run) return false
  triedIds.add(deployment.id)
  // Another stage's run may have the deployment's log, as for the preview of a phase. Only its id is known here.
  const isBorrowed = !record.runs.some(({ id }) => id === run)

  start(
    store,
    record,
    { ...workNow(ACTIVITY), step: null },
    {
      async run(job) {
        const runRef = { id: run } as Run
        const tell = (event: Stage08Event) => store.log(record, runRef, [eventChunk(event, { isBorrowed })])
        const deploying = {
          ...job,
          run: runRef,
          env: await getShellEnv(),
          isBorrowed,
          // This goes on even if the run was canceled, and makes no deployment that others would have to hear of.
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

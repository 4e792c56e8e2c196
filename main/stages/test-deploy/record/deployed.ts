// What is known of a deployment of the test environment: for the release, which brings the same version to production.

import type { Deployment } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { getRunLogsAfter } from '../../../session'
import { parseLine } from '../../common/log'
import type { DeploymentIndexEntry } from '../records'
import { readIndex } from './index-file'
import { eventIn } from './log'

export interface Deployed {
  /** By its log: what a stack's own image is called, only its build has found out. Null: the log can't be read. */
  plan: DeployPlan | null
  /** By this computer, if the deployment was made here. */
  known: DeploymentIndexEntry
}

export async function whatWasDeployed(
  projectId: string,
  { id, runIds }: Pick<Deployment, 'id' | 'runIds'>,
): Promise<Deployed> {
  const run = runIds.at(-1)
  const log = run ? await getRunLogsAfter(run, 0, 'system') : null
  const plans = (log?.ok ? log.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, '', 0, ts)
    const event = line && eventIn(line)
    return event?.type === 'plan' && event.plan.deploymentId === id ? event.plan : []
  })
  return { plan: plans.at(-1) ?? null, known: readIndex(projectId)[id] ?? {} }
}

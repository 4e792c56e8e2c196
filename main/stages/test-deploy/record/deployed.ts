// What is known of a deployment of the test environment: for the release, which brings the same version to production.

import { GivenForm } from '../../../deploy/host/given'
import type { Deployment, Given } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { getRunLogsAfter } from '../../../session'
import { parseLine } from '../../common/log'
import type { DeploymentIndexEntry } from '../records'
import { lastEvent } from './fold'
import { readIndex } from './index-file'
import { deploymentOf, eventIn } from './log'

export interface Deployed {
  /** By its log: what a stack's own image is called, only its build has found out. Null: the log can't be read. */
  plan: DeployPlan | null
  /** By this computer, if the deployment was made here. */
  known: DeploymentIndexEntry
  /** Undefined: an application of an earlier version has made it, or the log can't be read. */
  given?: Given
}

export async function whatWasDeployed(
  projectId: string,
  { id, runIds }: Pick<Deployment, 'id' | 'runIds'>,
): Promise<Deployed> {
  const run = runIds.at(-1)
  const log = run ? await getRunLogsAfter(run, 0, 'system') : null
  const events = (log?.ok ? log.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, '', 0, ts)
    const event = line && eventIn(line)
    return event && deploymentOf(event) === id ? event : []
  })
  return {
    plan: lastEvent({ events }, 'plan')?.plan ?? null,
    known: readIndex(projectId)[id] ?? {},
    given: GivenForm.safeParse(lastEvent({ events }, 'given')?.given).data,
  }
}

// Reads all that is known of one test deployment. The release needs it, to bring the same version to production.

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
  /**
   * The last plan in the log. It has facts that only the steps found out, such as the names of built images. Null: the log
   * can't be read.
   */
  plan: DeployPlan | null
  /** What this computer alone has kept. Empty when the deployment was made elsewhere. */
  indexEntry: DeploymentIndexEntry
  /** The variables and other settings that its container had. Undefined: the log can't be read. */
  given?: Given
}

export async function whatWasDeployed(
  projectId: string,
  { id, runIds }: Pick<Deployment, 'id' | 'runIds'>,
): Promise<Deployed> {
  // A deployment that was tried again may have several runs. The last one has logged how the version was started in the end.
  const lastRunId = runIds.at(-1)
  const log = lastRunId ? await getRunLogsAfter(lastRunId, 0, 'system') : null
  const events = (log?.ok ? log.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, ts)
    const event = line && eventIn(line)
    return event && deploymentOf(event) === id ? event : []
  })
  return {
    plan: lastEvent({ events }, 'plan')?.plan ?? null,
    indexEntry: readIndex(projectId)[id] ?? {},
    given: GivenForm.safeParse(lastEvent({ events }, 'given')?.given).data,
  }
}

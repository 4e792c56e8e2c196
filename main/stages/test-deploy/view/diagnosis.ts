// What an agent has found out about the failure that is shown. A new failure of the same step has no diagnosis yet.

import type { Stage08Memory } from '../memory'
import { lastEvent } from '../record/fold'
import type { Diagnosis } from '../records'

export function diagnosisOf(record: Stage08Memory): Diagnosis | null {
  const [deployment] = record.deployments
  if (!deployment) return null
  const own = record.diagnosis?.deploymentId === deployment.id ? record.diagnosis : null
  if (own?.status === 'running') return own
  const failed = deployment.steps.find(({ status }) => status === 'failed')
  if (deployment.result !== 'failed' || record.working || !failed) return null
  // Somebody else may have asked an agent since.
  const [newest] = [own, lastEvent(record, 'diagnosis')?.diagnosis]
    .filter(each => each?.step === failed.key && each.failedAt === failed.finishedAt)
    .sort((one, other) => (other?.startedAt ?? '').localeCompare(one?.startedAt ?? ''))
  return newest ?? null
}

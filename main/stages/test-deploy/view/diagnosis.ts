// Finds the diagnosis that belongs to the failure on the screen. When the same step has failed again since, there is none yet.

import type { Stage08Memory } from '../memory'
import { lastEvent } from '../record/fold'
import type { Diagnosis } from '../records'

export function diagnosisOf(record: Stage08Memory): Diagnosis | null {
  const [deployment] = record.deployments
  if (!deployment) return null
  const ownDiagnosis = record.diagnosis?.deploymentId === deployment.id ? record.diagnosis : null
  if (ownDiagnosis?.status === 'running') return ownDiagnosis
  const failed = deployment.steps.find(({ status }) => status === 'failed')
  if (deployment.result !== 'failed' || record.working || !failed) return null
  // The log may have a newer one, if a colleague has asked an agent too.
  const [newest] = [ownDiagnosis, lastEvent(record, 'diagnosis')?.diagnosis]
    .filter(each => each?.step === failed.key && each.failedAt === failed.finishedAt)
    .sort((one, other) => (other?.startedAt ?? '').localeCompare(one?.startedAt ?? ''))
  return newest ?? null
}

// The releases of a project, as the record holds them: the newest one is what the stage is about.

import type { Deployment } from '../../../deploy/records'
import type { Stage10Memory } from '../memory'

/** A new release becomes the newest; what was said by the steps of the one before is its own. */
export function putDeployment(record: Stage10Memory, deployment: Deployment): void {
  const at = record.deployments.findIndex(({ id }) => id === deployment.id)
  if (at >= 0) {
    record.deployments = record.deployments.with(at, deployment)
  } else {
    record.deployments = [deployment, ...record.deployments]
    record.lines = new Map()
  }
}

/** Whose changes may have to be put back: a newer release may have been cut off before it had written down anything. */
export function leftHalfWay({
  deployments,
  entries,
}: Pick<Stage10Memory, 'deployments' | 'entries'>): Deployment | null {
  const last = deployments.find(({ id }) => entries[id])
  return last?.result === 'failed' || last?.result === 'in_progress' ? last : null
}

/** The runs whose logs tell of a release, the newest first. */
export const runsOfDeployment = ({ runIds }: Pick<Deployment, 'runIds'>): string[] => [...runIds].reverse()

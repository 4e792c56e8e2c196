// The releases in a project's record. They stand there with the newest first, and that one is what the stage is about.

import type { Deployment } from '../../../deploy/records'
import type { Stage10Memory } from '../memory'

/**
 * Puts a release into the record, in the place of its earlier state. A new one becomes the newest, and begins without any lines of steps.
 */
export function putDeployment(record: Stage10Memory, deployment: Deployment): void {
  const index = record.deployments.findIndex(({ id }) => id === deployment.id)
  if (index >= 0) {
    record.deployments = record.deployments.with(index, deployment)
  } else {
    record.deployments = [deployment, ...record.deployments]
    record.lines = new Map()
  }
}

/**
 * The release whose changes may have to be put back. It isn't always the newest: that one may have been interrupted before it had written
 * anything down, and changed nothing. Null: the last one has succeeded.
 */
export function leftHalfWay({
  deployments,
  entries,
}: Pick<Stage10Memory, 'deployments' | 'entries'>): Deployment | null {
  const last = deployments.find(({ id }) => entries[id])
  return last?.result === 'failed' || last?.result === 'in_progress' ? last : null
}

/** Ids of the runs whose logs tell of a release, the newest first. */
export const runsOfDeployment = ({ runIds }: Pick<Deployment, 'runIds'>): string[] => [...runIds].reverse()

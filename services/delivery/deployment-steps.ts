// The steps of a deployment, and what may happen to them.

import { ROUTE_STEPS } from '../../common/deployments'
import type { DeployRoute, DeployStep, DeployStepKey } from '../../main/deploy/records'

const pendingStep = (key: DeployStepKey): DeployStep => ({
  key,
  status: 'pending',
  startedAt: null,
  finishedAt: null,
  error: null,
  likelyCauses: [],
})

export const newSteps = (route: DeployRoute): DeployStep[] => ROUTE_STEPS[route].map(pendingStep)

/** Whether nobody has begun with the deployment yet. */
export const isWaiting = (steps: readonly DeployStep[]) => steps.every(step => step.status === 'pending')

export function changeStep(
  step: DeployStep,
  change: Pick<DeployStep, 'status'> & Partial<Pick<DeployStep, 'error' | 'likelyCauses'>>,
  changedAt: string,
): DeployStep {
  if (change.status === 'pending') return pendingStep(step.key)
  if (change.status === 'running') {
    return { ...pendingStep(step.key), status: 'running', startedAt: changedAt }
  }
  return {
    ...step,
    status: change.status,
    finishedAt: changedAt,
    error: change.error ?? null,
    likelyCauses: change.likelyCauses ?? [],
  }
}

/** Resets all steps from the given one on, even those that had succeeded. Null when there is no such step. */
export function retrySteps(steps: readonly DeployStep[], fromKey: string): DeployStep[] | null {
  const firstIndex = steps.findIndex(step => step.key === fromKey)
  if (firstIndex < 0) return null
  return steps.map((step, index) => (index < firstIndex ? step : pendingStep(step.key)))
}

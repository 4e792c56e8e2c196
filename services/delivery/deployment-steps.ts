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

/** Nobody has begun with it yet. */
export const isWaiting = (steps: readonly DeployStep[]) => steps.every(step => step.status === 'pending')

export function changeStep(
  step: DeployStep,
  change: Pick<DeployStep, 'status'> & Partial<Pick<DeployStep, 'error' | 'likelyCauses'>>,
  now: string,
): DeployStep {
  if (change.status === 'pending') return pendingStep(step.key)
  if (change.status === 'running') return { ...pendingStep(step.key), status: 'running', startedAt: now }
  return {
    ...step,
    status: change.status,
    finishedAt: now,
    error: change.error ?? null,
    likelyCauses: change.likelyCauses ?? [],
  }
}

/** From the given step on, everything is done again, whatever became of it. Null without such a step. */
export function retrySteps(steps: readonly DeployStep[], from: string): DeployStep[] | null {
  const first = steps.findIndex(step => step.key === from)
  return first < 0 ? null : steps.map((step, place) => (place < first ? step : pendingStep(step.key)))
}

// The steps of a deployment, and what may happen to them.

import type { DeployRoute, DeployStep, DeployStepKey } from '../../main/deploy/records'

const STEPS: Record<DeployRoute, readonly DeployStepKey[]> = {
  docker: ['build_image', 'push', 'start_container', 'configure_proxy', 'create_dns', 'smoke_test'],
  vercel: ['vercel_project', 'vercel_deploy', 'create_dns', 'vercel_domain', 'smoke_test'],
  github_actions: ['github_actions_workflow', 'github_actions_run', 'create_dns', 'smoke_test'],
}

const pending = (key: DeployStepKey): DeployStep => ({
  key,
  status: 'pending',
  startedAt: null,
  finishedAt: null,
  error: null,
  likelyCauses: [],
})

export const newSteps = (route: DeployRoute): DeployStep[] => STEPS[route].map(pending)

/** The way that a deploy stage's tools take. */
export function routeOfTools(tools: readonly string[]): DeployRoute {
  if (tools.includes('github_actions')) return 'github_actions'
  return tools.includes('vercel') ? 'vercel' : 'docker'
}

/** Nobody has begun with it yet. */
export const isWaiting = (steps: readonly DeployStep[]) => steps.every(step => step.status === 'pending')

export function changeStep(
  step: DeployStep,
  change: Pick<DeployStep, 'status'> & Partial<Pick<DeployStep, 'error' | 'likelyCauses'>>,
  now: string,
): DeployStep {
  if (change.status === 'pending') return pending(step.key)
  if (change.status === 'running') return { ...pending(step.key), status: 'running', startedAt: now }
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
  return first < 0 ? null : steps.map((step, place) => (place < first ? step : pending(step.key)))
}

// What can be told of an environment's deployments without knowing which environment it is.

import { deployRouteOf, ROUTE_STEPS } from '../../../../common/deployments'
import type { Result } from '../../../core/result'
import type { Deployment, DeployRoute, DeployStep, DeployStepKey } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { StageRecord } from '../record'

/** The way that the stage takes now. An older deployment may have taken another one. */
export const stageRoute = ({ stage }: Pick<StageRecord, 'stage'>): DeployRoute => deployRouteOf(stage.tools)

/** Those that this version of the application knows. `route`: for a stage that has never deployed. */
export function stepKeysOf(deployment: Deployment | null, route: DeployRoute): DeployStepKey[] {
  const known = deployment?.steps.map(({ key }) => key).filter(key => Object.hasOwn(STEP_META, key)) ?? []
  return known.length ? known : [...ROUTE_STEPS[route]]
}

/** The newest first. */
export const passed = ({ deployments }: { deployments: readonly Deployment[] }): Deployment[] =>
  deployments
    .filter(({ result }) => result === 'succeeded')
    .sort((one, other) => endOf(other).localeCompare(endOf(one)))

export const endOf = ({ finishedAt, createdAt }: Deployment): string => finishedAt ?? createdAt

/** The address was moved to it, and may have been put back since. */
export const hadAddress = ({ steps }: Pick<Deployment, 'steps'>): boolean =>
  steps.some(
    ({ key, status }) => status === 'succeeded' && (key === 'configure_proxy' || key === 'vercel_domain'),
  )

/** What a workflow deploys stays, whatever becomes of the deployment that has started it or waited for it. */
export const hasWorkflowRun = (plan: Pick<DeployPlan, 'githubActions'> | null | undefined): boolean =>
  Boolean(plan?.githubActions?.runId || plan?.githubActions?.runsBefore)

/** Whether the deployment was cut off after the address had been moved to it. */
export const hasAddress = (deployment: Deployment): boolean =>
  deployment.result === 'in_progress' && hadAddress(deployment)

/** Null: it is none, or only the beginning of one. */
export const wholeCommit = (commit: string | null | undefined): string | null =>
  commit && /^[\da-f]{40}$/i.test(commit) ? commit : null

/** In ms; null while the step goes on, or where it never began. */
export function durationOf(step: DeployStep | undefined): number | null {
  const ms = Date.parse(step?.finishedAt ?? '') - Date.parse(step?.startedAt ?? '')
  return Number.isNaN(ms) ? null : Math.max(0, ms)
}

export const ROUTE_WORDS: Record<DeployRoute, string> = {
  docker: 'with Docker',
  vercel: 'on Vercel',
  github_actions: 'with GitHub Actions',
}

/** For what a deployment can't begin without. */
export function must<T>(result: Result<T>, what: string): T {
  if (!result.ok) throw new Error(`Couldn’t ${what}: ${result.error.message}`)
  return result.data
}

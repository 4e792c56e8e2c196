// Small questions about deployments, whichever environment they go to.

import { deployRouteOf, ROUTE_STEPS } from '../../../../common/deployments'
import type { Result } from '../../../core/result'
import type { Deployment, DeployRoute, DeployStep, DeployStepKey } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { StageRecord } from '../record'

/**
 * How the stage deploys now: with Docker, on Vercel, or with GitHub Actions. An older deployment may have taken another
 * route.
 */
export const stageRoute = ({ stage }: Pick<StageRecord, 'stage'>): DeployRoute => deployRouteOf(stage.tools)

/**
 * The steps of a deployment. One of a newer version may have steps that this version doesn't know: they are left out.
 * Without a deployment, they are those of the route.
 */
export function stepKeysOf(deployment: Deployment | null, route: DeployRoute): DeployStepKey[] {
  const knownKeys = deployment?.steps.map(({ key }) => key).filter(key => Object.hasOwn(STEP_META, key)) ?? []
  return knownKeys.length ? knownKeys : [...ROUTE_STEPS[route]]
}

/** The one that has ended last comes first. */
export const succeededDeployments = ({ deployments }: { deployments: readonly Deployment[] }): Deployment[] =>
  deployments
    .filter(({ result }) => result === 'succeeded')
    .sort((one, other) => endOf(other).localeCompare(endOf(one)))

/** When the deployment has ended, or else when it was made. */
export const endOf = ({ finishedAt, createdAt }: Deployment): string => finishedAt ?? createdAt

/** Whether the address was ever moved to the deployment. It may lead elsewhere by now. */
export const hadAddress = ({ steps }: Pick<Deployment, 'steps'>): boolean =>
  steps.some(
    ({ key, status }) => status === 'succeeded' && (key === 'configure_proxy' || key === 'vercel_domain'),
  )

/**
 * Whether a workflow of GitHub Actions was started for the deployment. What that deploys stays, even if the deployment
 * here fails.
 */
export const hasWorkflowRun = (plan: Pick<DeployPlan, 'githubActions'> | null | undefined): boolean =>
  Boolean(plan?.githubActions?.runId || plan?.githubActions?.runsBefore)

/** Whether the deployment was cut off after the address had been moved to it. */
export const hasAddress = (deployment: Deployment): boolean =>
  deployment.result === 'in_progress' && hadAddress(deployment)

/** The commit id, if it is a whole one. Null: there is none, or only the beginning of one. */
export const wholeCommit = (commit: string | null | undefined): string | null =>
  commit && /^[\da-f]{40}$/i.test(commit) ? commit : null

/** In milliseconds. Null: the step goes on, or never began. */
export function durationOf(step: DeployStep | undefined): number | null {
  const ms = Date.parse(step?.finishedAt ?? '') - Date.parse(step?.startedAt ?? '')
  return Number.isNaN(ms) ? null : Math.max(0, ms)
}

export const ROUTE_WORDS: Record<DeployRoute, string> = {
  docker: 'with Docker',
  vercel: 'on Vercel',
  github_actions: 'with GitHub Actions',
}

/** For what a deployment can't go on without. `action` goes on with "Couldn’t …": "read the setup" */
export function dataOrThrow<T>(result: Result<T>, action: string): T {
  if (!result.ok) throw new Error(`Couldn’t ${action}: ${result.error.message}`)
  return result.data
}

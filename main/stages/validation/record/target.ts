// Finds out which version answers at the test address, since that is the one that is validated.

import type { Deployment, DeployStepKey } from '../../../deploy/records'
import { getEnvironment, listDeployments } from '../../../deploy/service'
import { driverOf } from '../../../pipeline'
import type { Stage09Memory } from '../memory'
import type { ValidationTarget } from '../records'

export const NO_TARGET: ValidationTarget = { url: null, host: null, version: null, deploymentId: null }

export const hostOf = (url: string | null): string | null => (url && URL.parse(url)?.host) || null

/** Reads the live version into the record. Never throws: when the service can't be asked, the record stays as it is. */
export async function readTarget(record: Stage09Memory): Promise<void> {
  const { id } = record.project
  const [environment, deployments] = await Promise.all([
    getEnvironment(id, 'test'),
    listDeployments(id, 'test'),
  ])
  if (!environment.ok || !deployments.ok) return

  const live = liveOf(deployments.data)
  const { url, liveVersion } = environment.data
  const version = (live && versionOf(live)) ?? shortened(liveVersion)
  if (url) {
    record.target = { url, host: hostOf(url), version, deploymentId: live?.id ?? null }
    return
  }

  // This computer may have deployed just now, and the service knows the deployment, but not its address yet.
  const shownEnvironment = live && driverOf('deploy_test')?.peek(id)?.environment
  record.target =
    shownEnvironment?.url && shownEnvironment.live
      ? {
          url: shownEnvironment.url,
          host: shownEnvironment.hostname ?? hostOf(shownEnvironment.url),
          version: shownEnvironment.live.version,
          deploymentId: live?.id ?? null,
        }
      : { ...NO_TARGET, version }
}

/** The deployment that has passed last. The service finds the live version in the same way. */
const liveOf = (deployments: readonly Deployment[]): Deployment | null =>
  deployments
    .filter(({ result }) => result === 'succeeded')
    .sort((one, other) => (other.finishedAt ?? '').localeCompare(one.finishedAt ?? ''))[0] ?? null

/** The version as people read it: "1a2b3c4" */
const versionOf = ({ imageTag, commit }: Deployment): string | null =>
  commit?.slice(0, 7) || shortened(imageTag)

const shortened = (tag: string | null): string | null => tag?.slice(tag.lastIndexOf(':') + 1) ?? null

/**
 * Whether another version is live than the one that was tested. When the same version was deployed again, it isn't another. Nor is the
 * same deployment: only the name of its version may have come from another place.
 */
export const isAnother = (tested: ValidationTarget, live: ValidationTarget): boolean =>
  tested.version !== live.version && tested.deploymentId !== live.deploymentId

/** Steps before a deployment changes what visitors see. */
const BEFORE_THE_SWITCH: readonly DeployStepKey[] = [
  'build_image',
  'push',
  'vercel_project',
  'vercel_deploy',
  'github_actions_workflow',
]

/**
 * Another version that has answered at the address since then, or null. One that was deployed and failed may have done so for a
 * moment.
 */
export async function otherVersionSince(
  projectId: string,
  tested: ValidationTarget,
  since: string,
): Promise<string | null> {
  const deployments = await listDeployments(projectId, 'test')
  const hasSwitched = ({ steps }: Deployment) =>
    steps.some(
      ({ key, startedAt, finishedAt }) =>
        !BEFORE_THE_SWITCH.includes(key) && startedAt && (finishedAt ?? startedAt) > since,
    )
  const switched = deployments.ok ? deployments.data.filter(hasSwitched) : []
  return switched.map(versionOf).find(version => version && version !== tested.version) ?? null
}

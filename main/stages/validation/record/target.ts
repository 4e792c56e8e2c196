// Which version answers at the test address: validation looks at that one, and at no other.

import type { Deployment, DeployStepKey } from '../../../deploy/records'
import { getEnvironment, listDeployments } from '../../../deploy/service'
import { driverOf } from '../../../pipeline'
import type { Stage09Memory } from '../memory'
import type { ValidationTarget } from '../records'

export const NO_TARGET: ValidationTarget = { url: null, host: null, version: null, deploymentId: null }

export const hostOf = (url: string | null): string | null => (url && URL.parse(url)?.host) || null

/** Never fails: what can't be asked stays as it was. */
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
  // The one who has deployed may not have told the service yet.
  const shown = live && driverOf('deploy_test')?.peek(id)?.environment
  record.target =
    shown?.url && shown.live
      ? {
          url: shown.url,
          host: shown.hostname ?? hostOf(shown.url),
          version: shown.live.version,
          deploymentId: live?.id ?? null,
        }
      : { ...NO_TARGET, version }
}

/** As the service finds it. */
const liveOf = (deployments: readonly Deployment[]): Deployment | null =>
  deployments
    .filter(({ result }) => result === 'succeeded')
    .sort((one, other) => (other.finishedAt ?? '').localeCompare(one.finishedAt ?? ''))[0] ?? null

/** "1a2b3c4" */
const versionOf = ({ imageTag, commit }: Deployment): string | null =>
  commit?.slice(0, 7) || shortened(imageTag)

const shortened = (tag: string | null): string | null => tag?.slice(tag.lastIndexOf(':') + 1) ?? null

/** Whether another version answers there by now. The same one may have been deployed again. */
export const isAnother = (tested: ValidationTarget, live: ValidationTarget): boolean =>
  tested.version !== live.version && tested.deploymentId !== live.deploymentId

/** By these, nothing changes at the address yet. */
const BEFORE_THE_SWITCH: readonly DeployStepKey[] = [
  ...(['build_image', 'push', 'vercel_project', 'vercel_deploy', 'github_actions_workflow'] as const),
]

/** Which other version has answered there since then, be it for a moment: one that fails is taken back. */
export async function seenMeanwhile(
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
  const others = deployments.ok ? deployments.data.filter(hasSwitched) : []
  return others.map(versionOf).find(version => version && version !== tested.version) ?? null
}

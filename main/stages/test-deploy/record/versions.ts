// The versions of a project's test environment: which one a deployment brings, which one is live, and which ones a rollback can
// bring back.

import type { Deployment } from '../../../deploy/records'
import { endOf, hasAddress, succeededDeployments, wholeCommit } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'

type VersionFacts = Pick<Stage08Memory, 'deployments' | 'index' | 'live'>

const LONGEST_TAG = 12

/** The version as people read it: "1a2b3c4", or "—" when it isn't known. */
export function versionOf(
  { index }: Pick<VersionFacts, 'index'>,
  { id, imageTag, commit }: Pick<Deployment, 'id' | 'imageTag' | 'commit'>,
): string {
  const tag = imageTag?.slice(imageTag.lastIndexOf(':') + 1).slice(0, LONGEST_TAG)
  return index[id]?.version || tag || commit?.slice(0, 7) || '—'
}

/** The whole commit that a deployment brings. Null: it isn't known. */
export const commitOf = (
  { index }: Pick<VersionFacts, 'index'>,
  { id, commit }: Pick<Deployment, 'id' | 'commit'>,
): string | null => wholeCommit(index[id]?.sha) ?? wholeCommit(commit)

/**
 * The deployment whose version answers at the address. When the address wasn't asked yet, or can't be, it is the one that
 * should answer by the records. Null: nothing answers.
 */
export function liveDeployment(record: VersionFacts): Deployment | null {
  const passedDeployments = succeededDeployments(record)
  if (!record.live) {
    const [newest] = record.deployments
    if (newest && hasAddress(newest)) return newest
    return passedDeployments[0] ?? null
  }
  const { version } = record.live
  const isLive = (deployment: Deployment) => versionOf(record, deployment) === version
  return passedDeployments.find(isLive) ?? record.deployments.find(isLive) ?? null
}

/** What a rollback brings back by default: the newest deployment that passed with another version than the live one. */
export const rollbackTarget = (record: VersionFacts): Deployment | null =>
  rollbackTargets(record).find(({ result }) => result === 'succeeded') ?? null

/**
 * One deployment for each version that has passed, without the live one. Versions that were rolled back count too. The newest
 * comes first.
 */
export function rollbackTargets(record: VersionFacts): Deployment[] {
  const live = liveDeployment(record)
  const listedVersions = new Set(live && [versionOf(record, live)])
  const rolledBack = record.deployments.filter(({ result }) => result === 'rolled_back')
  return [...succeededDeployments(record), ...rolledBack]
    .filter(deployment => {
      const version = versionOf(record, deployment)
      return !listedVersions.has(version) && listedVersions.add(version)
    })
    .sort((one, other) => endOf(other).localeCompare(endOf(one)))
}

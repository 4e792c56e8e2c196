// The versions of a project's test environment: which one a deployment stands for, which one is live, which one a rollback brings
// back.

import type { Deployment } from '../../../deploy/records'
import { endOf, hasAddress, passed, wholeCommit } from '../../common/deploying/deployments'
import type { Stage08Memory } from '../memory'

type Known = Pick<Stage08Memory, 'deployments' | 'index' | 'live'>

const LONGEST_TAG = 12

/** "1a2b3c4" */
export function versionOf(
  { index }: Pick<Known, 'index'>,
  { id, imageTag, commit }: Pick<Deployment, 'id' | 'imageTag' | 'commit'>,
): string {
  const tag = imageTag?.slice(imageTag.lastIndexOf(':') + 1).slice(0, LONGEST_TAG)
  return index[id]?.version || tag || commit?.slice(0, 7) || '—'
}

/** That a deployment brings, if it is known. */
export const commitOf = (
  { index }: Pick<Known, 'index'>,
  { id, commit }: Pick<Deployment, 'id' | 'commit'>,
): string | null => wholeCommit(index[id]?.sha) ?? wholeCommit(commit)

/**
 * The one whose version answers at the address. As long as that wasn't asked, or can't be, it is the one that the records tell of.
 * Null: none answers.
 */
export function liveDeployment(record: Known): Deployment | null {
  const all = passed(record)
  if (!record.live) return record.deployments.slice(0, 1).find(hasAddress) ?? all[0] ?? null
  const { version } = record.live
  const isLive = (deployment: Deployment) => versionOf(record, deployment) === version
  return all.find(isLive) ?? record.deployments.find(isLive) ?? null
}

/** The newest that passed with another version than the live one. */
export const rollbackTarget = (record: Known): Deployment | null =>
  rollbackTargets(record).find(({ result }) => result === 'succeeded') ?? null

/** Each version that has passed, but for the live one: also those that a way back has left. The newest first. */
export function rollbackTargets(record: Known): Deployment[] {
  const live = liveDeployment(record)
  const seen = new Set(live && [versionOf(record, live)])
  const left = record.deployments.filter(({ result }) => result === 'rolled_back')
  return [...passed(record), ...left]
    .filter(deployment => {
      const version = versionOf(record, deployment)
      return !seen.has(version) && seen.add(version)
    })
    .sort((one, other) => endOf(other).localeCompare(endOf(one)))
}

// Finds among the releases the version that visitors see, and the one that a rollback brings back.

import { isNumberOfAnother, type NamedRelease, releaseName } from '../../../../common/release-names'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { endOf, hasAddress, succeededDeployments } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import type { ReleaseEntry } from '../records'

type ReleasesRecord = Pick<Stage10Memory, 'deployments' | 'entries' | 'live'>

const DAY_MS = 86_400_000

/** The version of a release, as "1a2b3c4". */
export const versionOf = (
  { entries }: Pick<ReleasesRecord, 'entries'>,
  { id, imageTag }: Pick<Deployment, 'id' | 'imageTag'>,
): string => imageTag ?? entries[id]?.plan.version ?? '—'

/**
 * The release that visitors see. Null: nothing answers at the address, or something that no release has made. While it isn't known what
 * answers there, the records count.
 */
export function liveDeployment(record: ReleasesRecord): Deployment | null {
  const passedReleases = succeededDeployments(record)
  if (!record.live) {
    // The newest release may have been cut off when it had the address already.
    return record.deployments.slice(0, 1).find(hasAddress) ?? passedReleases[0] ?? null
  }

  const { version, container } = record.live
  if (version === null) return null
  const isItsContainer = ({ id }: Deployment) =>
    container !== null && record.entries[id]?.plan.container === container
  const hasItsVersion = (deployment: Deployment) => versionOf(record, deployment) === version
  // A version may have been released twice, with two setups.
  const candidates = [...passedReleases, ...record.deployments]
  return candidates.find(isItsContainer) ?? candidates.find(hasItsVersion) ?? null
}

/** The version that visitors see, even when no known release has made it. Null: none. */
export function liveVersion(record: ReleasesRecord): string | null {
  if (record.live) return record.live.version
  const live = liveDeployment(record)
  return live && versionOf(record, live)
}

/** Whether the release notes are about a version that has gone out already. */
export function hasOldNotes(record: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>): boolean {
  // Only new versions count. When the live one goes out once more, the notes for the next one may be written already.
  const last = succeededDeployments(record).find(
    ({ id, rollbackTargetDeploymentId }) => !rollbackTargetDeploymentId && !record.entries[id]?.redeploy,
  )
  return Boolean(record.notes && last && record.notes.updatedAt < last.createdAt)
}

/** The number that the notes give a version which is still to go out: "v1.5.0". Null: they are about another version. */
export function nameByNotes(
  record: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>,
  version: string,
) {
  const name = record.notes?.version ?? null
  // The notes may be newer than the last release only because somebody has corrected them: then its number is taken.
  return isNumberOfAnother(namesIn(record), name, version) || hasOldNotes(record) ? null : name
}

/** All releases with their numbers, for looking up a name. */
const namesIn = (record: Pick<ReleasesRecord, 'deployments' | 'entries'>): NamedRelease[] =>
  record.deployments.map(each => ({
    version: versionOf(record, each),
    called: record.entries[each.id]?.called ?? null,
    result: each.result,
  }))

/** What people call a version: "v1.5.0", or "1a2b3c4" without a number. */
export const nameOf = (record: Pick<ReleasesRecord, 'deployments' | 'entries'>, version: string): string =>
  releaseName(namesIn(record), version)

/** What people call the version of a release. */
export const calledOf = (
  record: Pick<ReleasesRecord, 'deployments' | 'entries'>,
  deployment: Deployment,
): string => nameOf(record, versionOf(record, deployment))

export interface LiveRelease {
  deployment: Deployment
  /** Null: neither a log nor this computer tells what was done for it. */
  entry: ReleaseEntry | null
}

export function liveRelease(record: ReleasesRecord): LiveRelease | null {
  const deployment = liveDeployment(record)
  return deployment && { deployment, entry: record.entries[deployment.id] ?? null }
}

// ── The way back ─────────────────────────────────────────────────────────────────────────────────────────────────

/** The release in which a version has first gone out: several rollbacks may have followed on it. */
function originOf({ deployments }: Pick<ReleasesRecord, 'deployments'>, deployment: Deployment): Deployment {
  const target = deployments.find(({ id }) => id === deployment.rollbackTargetDeploymentId)
  return target ? originOf({ deployments }, target) : deployment
}

/** When another version took the release's place, in milliseconds. While none has, that is now. */
function replacedAt(record: ReleasesRecord, deployment: Deployment): number {
  const version = versionOf(record, deployment)
  const next = record.deployments
    .filter(
      each =>
        ['succeeded', 'rolled_back'].includes(each.result) &&
        endOf(each) > endOf(deployment) &&
        versionOf(record, each) !== version,
    )
    .sort((one, other) => endOf(one).localeCompare(endOf(other)))[0]
  return next ? Date.parse(endOf(next)) : Date.now()
}

/**
 * The site that the address showed before the first release: "10.0.0.9:8080". Null: none, or there is an earlier
 * version to go back to.
 */
export function siteBefore(record: ReleasesRecord): { site: string; release: LiveRelease } | null {
  const release = rollbackTarget(record) ? null : liveRelease(record)
  const [takenOver] = release?.entry?.plan.tookOver ?? []
  // Only the target of a proxy or of a DNS record can be taken over. The compiler thinks of other changes as well.
  if (!release || !takenOver || !('before' in takenOver) || !takenOver.before) return null
  const { before } = takenOver
  if (typeof before === 'string') return null

  const site = 'forwardHost' in before ? `${before.forwardHost}:${before.forwardPort}` : before.content
  return { site, release }
}

/** Until when a release's container and its image are kept. */
export const keptUntil = (record: ReleasesRecord, deployment: Deployment): string =>
  new Date(replacedAt(record, deployment) + ROLLBACK_DAYS * DAY_MS).toISOString()

/**
 * The version before the one that visitors see, whatever has failed since. It has to have the same route as the live
 * one: an address can't be moved between a host and a hosting service in a moment. Null: there is none, it is too long
 * ago, or it can't be brought back from here, as with GitHub Actions.
 */
export function rollbackTarget(record: ReleasesRecord): Deployment | null {
  const live = liveDeployment(record)
  const version = liveVersion(record)
  const passedReleases = succeededDeployments(record)
  const route = (live ?? passedReleases[0])?.route
  if (!route || route === 'github_actions') return null

  // After a rollback, the version that was given up must not count as the one before.
  const liveSince = live && originOf(record, live).createdAt
  const earlier = passedReleases.find(
    deployment =>
      versionOf(record, deployment) !== version &&
      deployment.imageTag !== null &&
      (liveSince === null || originOf(record, deployment).createdAt < liveSince),
  )
  if (!earlier || earlier.route !== route || !record.entries[earlier.id]) return null
  return Date.parse(keptUntil(record, earlier)) >= Date.now() ? earlier : null
}

/** What a rollback can really bring back: null also when its host is known to have it no longer. */
export function possibleRollback(
  record: ReleasesRecord & Pick<Stage10Memory, 'goneTarget'>,
): Deployment | null {
  const target = rollbackTarget(record)
  return target && target.id === record.goneTarget?.deploymentId ? null : target
}

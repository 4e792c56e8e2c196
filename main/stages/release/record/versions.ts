// The released versions of a product: which one visitors see, and which one a rollback brings back.

import { isAnothers, type NamedRelease, releaseName } from '../../../../common/release-names'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { endOf, hasAddress, succeededDeployments } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import type { ReleaseEntry } from '../records'

type Known = Pick<Stage10Memory, 'deployments' | 'entries' | 'live'>

const DAY_MS = 86_400_000

/** "1a2b3c4" */
export const versionOf = (
  { entries }: Pick<Known, 'entries'>,
  { id, imageTag }: Pick<Deployment, 'id' | 'imageTag'>,
): string => imageTag ?? entries[id]?.plan.version ?? '—'

/** Null: nothing answers, or something that no release has made. The records have a say only while the address can't be asked. */
export function liveDeployment(record: Known): Deployment | null {
  const all = succeededDeployments(record)
  if (!record.live) return record.deployments.slice(0, 1).find(hasAddress) ?? all[0] ?? null
  const { version, container } = record.live
  if (version === null) return null
  const isItsContainer = ({ id }: Deployment) =>
    container !== null && record.entries[id]?.plan.container === container
  const isIt = (deployment: Deployment) => versionOf(record, deployment) === version
  // A version may have been released twice, with two setups.
  const candidates = [...all, ...record.deployments]
  return candidates.find(isItsContainer) ?? candidates.find(isIt) ?? null
}

/** That visitors see, also when no release of this project is known to have made it. */
export function liveVersion(record: Known): string | null {
  if (record.live) return record.live.version
  const live = liveDeployment(record)
  return live && versionOf(record, live)
}

/** The notes went out with the version before: what is new in the next one, they don't tell. */
export function hasOldNotes(record: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>): boolean {
  // Those for the next one may be written already when the live one goes out once more.
  const last = succeededDeployments(record).find(
    ({ id, rollbackTargetDeploymentId }) => !rollbackTargetDeploymentId && !record.entries[id]?.redeploy,
  )
  return Boolean(record.notes && last && record.notes.updatedAt < last.createdAt)
}

/** What the notes call a version that is still to go out. Null: they are those of another one, which has gone out. */
export function nameByNotes(
  record: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>,
  version: string,
) {
  const name = record.notes?.version ?? null
  // Somebody may have corrected them since.
  return isAnothers(namesIn(record), name, version) || hasOldNotes(record) ? null : name
}

const namesIn = (record: Pick<Known, 'deployments' | 'entries'>): NamedRelease[] =>
  record.deployments.map(each => ({
    version: versionOf(record, each),
    called: record.entries[each.id]?.called ?? null,
    result: each.result,
  }))

/** What people call a version that went out. */
export const nameOf = (record: Pick<Known, 'deployments' | 'entries'>, version: string): string =>
  releaseName(namesIn(record), version)

export const calledOf = (record: Pick<Known, 'deployments' | 'entries'>, deployment: Deployment): string =>
  nameOf(record, versionOf(record, deployment))

export interface LiveRelease {
  deployment: Deployment
  /** Null: neither a log nor this computer tells what was done for it. */
  entry: ReleaseEntry | null
}

export function liveRelease(record: Known): LiveRelease | null {
  const deployment = liveDeployment(record)
  return deployment && { deployment, entry: record.entries[deployment.id] ?? null }
}

// ── The way back ─────────────────────────────────────────────────────────────────────────────────────────────────

/** The release whose version a rollback has brought back. */
function originOf({ deployments }: Pick<Known, 'deployments'>, deployment: Deployment): Deployment {
  const target = deployments.find(({ id }) => id === deployment.rollbackTargetDeploymentId)
  return target ? originOf({ deployments }, target) : deployment
}

/** When the next version took its place; now, while none has. */
function replacedAt(record: Known, deployment: Deployment): number {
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

/** What stood at the address before the first release took it: "10.0.0.9:8080". Null: nothing, or there is a version to go back to. */
export function siteBefore(record: Known): { site: string; release: LiveRelease } | null {
  const release = rollbackTarget(record) ? null : liveRelease(record)
  const [first] = release?.entry?.plan.tookOver ?? []
  if (!release || !first || !('before' in first) || !first.before) return null
  const { before } = first
  if (typeof before === 'string') return null
  const site = 'forwardHost' in before ? `${before.forwardHost}:${before.forwardPort}` : before.content
  return { site, release }
}

/** The release's container and its image are kept until then. */
export const keptUntil = (record: Known, deployment: Deployment): string =>
  new Date(replacedAt(record, deployment) + ROLLBACK_DAYS * DAY_MS).toISOString()

/**
 * The version before the one that visitors see, whatever has failed or was cut off since. It takes the same way as the live one: the
 * address can't change between a host and a hosting service in a moment. Null: there is none, or it is too long ago.
 */
export function rollbackTarget(record: Known): Deployment | null {
  const live = liveDeployment(record)
  const version = liveVersion(record)
  const all = succeededDeployments(record)
  const route = (live ?? all[0])?.route
  if (!route || route === 'github_actions') return null
  const since = live && originOf(record, live).createdAt
  const before = all.find(
    deployment =>
      versionOf(record, deployment) !== version &&
      deployment.imageTag !== null &&
      (since === null || originOf(record, deployment).createdAt < since),
  )
  if (!before || before.route !== route || !record.entries[before.id]) return null
  return Date.parse(keptUntil(record, before)) >= Date.now() ? before : null
}

/** The same, unless its host is known to have it no longer. */
export function wayBack(record: Known & Pick<Stage10Memory, 'gone'>): Deployment | null {
  const target = rollbackTarget(record)
  return target && target.id === record.gone?.deploymentId ? null : target
}

// The released versions of a product: which one visitors see, and which one a rollback brings back.

import { isAnothers, type NamedRelease, releaseName } from '../../../../common/release-names'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment } from '../../../deploy/records'
import { endOf, hasAddress, passed } from '../../common/deploying/deployments'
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
export function liveDeployment(r: Known): Deployment | null {
  const all = passed(r)
  if (!r.live) return r.deployments.slice(0, 1).find(hasAddress) ?? all[0] ?? null
  const { version, container } = r.live
  if (version === null) return null
  const isItsContainer = ({ id }: Deployment) =>
    container !== null && r.entries[id]?.plan.container === container
  const isIt = (deployment: Deployment) => versionOf(r, deployment) === version
  // A version may have been released twice, with two setups.
  const candidates = [...all, ...r.deployments]
  return candidates.find(isItsContainer) ?? candidates.find(isIt) ?? null
}

/** That visitors see, also when no release of this project is known to have made it. */
export function liveVersion(r: Known): string | null {
  if (r.live) return r.live.version
  const live = liveDeployment(r)
  return live && versionOf(r, live)
}

/** The notes went out with the version before: what is new in the next one, they don't tell. */
export function hasOldNotes(r: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>): boolean {
  // Those for the next one may be written already when the live one goes out once more.
  const last = passed(r).find(
    ({ id, rollbackTargetDeploymentId }) => !rollbackTargetDeploymentId && !r.entries[id]?.redeploy,
  )
  return Boolean(r.notes && last && r.notes.updatedAt < last.createdAt)
}

/** What the notes call a version that is still to go out. Null: they are those of another one, which has gone out. */
export function nameByNotes(r: Pick<Stage10Memory, 'deployments' | 'entries' | 'notes'>, version: string) {
  const name = r.notes?.version ?? null
  // Somebody may have corrected them since.
  return isAnothers(namesIn(r), name, version) || hasOldNotes(r) ? null : name
}

const namesIn = (r: Pick<Known, 'deployments' | 'entries'>): NamedRelease[] =>
  r.deployments.map(each => ({
    version: versionOf(r, each),
    called: r.entries[each.id]?.called ?? null,
    result: each.result,
  }))

/** What people call a version that went out. */
export const nameOf = (r: Pick<Known, 'deployments' | 'entries'>, version: string): string =>
  releaseName(namesIn(r), version)

export const calledOf = (r: Pick<Known, 'deployments' | 'entries'>, deployment: Deployment): string =>
  nameOf(r, versionOf(r, deployment))

export interface LiveRelease {
  deployment: Deployment
  /** Null: neither a log nor this computer tells what was done for it. */
  entry: ReleaseEntry | null
}

export function liveRelease(r: Known): LiveRelease | null {
  const deployment = liveDeployment(r)
  return deployment && { deployment, entry: r.entries[deployment.id] ?? null }
}

// ── The way back ─────────────────────────────────────────────────────────────────────────────────────────────────

/** The release whose version a rollback has brought back. */
function originOf({ deployments }: Pick<Known, 'deployments'>, deployment: Deployment): Deployment {
  const target = deployments.find(({ id }) => id === deployment.rollbackTargetDeploymentId)
  return target ? originOf({ deployments }, target) : deployment
}

/** When the next version took its place; now, while none has. */
function replacedAt(r: Known, deployment: Deployment): number {
  const version = versionOf(r, deployment)
  const next = r.deployments
    .filter(
      each =>
        ['succeeded', 'rolled_back'].includes(each.result) &&
        endOf(each) > endOf(deployment) &&
        versionOf(r, each) !== version,
    )
    .sort((one, other) => endOf(one).localeCompare(endOf(other)))[0]
  return next ? Date.parse(endOf(next)) : Date.now()
}

/** What stood at the address before the first release took it: "10.0.0.9:8080". Null: nothing, or there is a version to go back to. */
export function siteBefore(r: Known): { site: string; release: LiveRelease } | null {
  const release = rollbackTarget(r) ? null : liveRelease(r)
  const [first] = release?.entry?.plan.tookOver ?? []
  if (!release || !first || !('before' in first) || !first.before) return null
  const { before } = first
  if (typeof before === 'string') return null
  const site = 'forwardHost' in before ? `${before.forwardHost}:${before.forwardPort}` : before.content
  return { site, release }
}

/** The release's container and its image are kept until then. */
export const keptUntil = (r: Known, deployment: Deployment): string =>
  new Date(replacedAt(r, deployment) + ROLLBACK_DAYS * DAY_MS).toISOString()

/**
 * The version before the one that visitors see, whatever has failed or was cut off since. It takes the same way as the live one: the
 * address can't change between a host and a hosting service in a moment. Null: there is none, or it is too long ago.
 */
export function rollbackTarget(r: Known): Deployment | null {
  const live = liveDeployment(r)
  const version = liveVersion(r)
  const all = passed(r)
  const route = (live ?? all[0])?.route
  if (!route || route === 'github_actions') return null
  const since = live && originOf(r, live).createdAt
  const before = all.find(
    deployment =>
      versionOf(r, deployment) !== version &&
      deployment.imageTag !== null &&
      (since === null || originOf(r, deployment).createdAt < since),
  )
  if (!before || before.route !== route || !r.entries[before.id]) return null
  return Date.parse(keptUntil(r, before)) >= Date.now() ? before : null
}

/** The same, unless its host is known to have it no longer. */
export function wayBack(r: Known & Pick<Stage10Memory, 'gone'>): Deployment | null {
  const target = rollbackTarget(r)
  return target && target.id === r.gone?.deploymentId ? null : target
}

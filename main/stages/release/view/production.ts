// Shows production: where it is, which version answers there, and which one can be brought back.

import { siteOrigin } from '../../../core/config'
import type { Deployment, DeployRoute, EnvironmentRecord } from '../../../deploy/records'
import type { Stage10Memory } from '../memory'
import { addressNow } from '../record/live'
import { vercelProject } from '../record/releasable'
import {
  keptUntil,
  liveRelease,
  liveVersion,
  possibleRollback,
  rollbackTarget,
  siteBefore,
  versionOf,
} from '../record/versions'
import type { ReleaseView, Stage10View } from '../records'

/** Null: production has no address yet. On a computer without a setup of production, the live release tells it. */
export function productionUrl(record: Stage10Memory): string | null {
  const { environment, config } = record
  if (environment?.url) return environment.url
  const live = liveRelease(record)
  const hostname = config?.hostname ?? live?.entry?.plan.hostname
  if (!hostname) return null
  // Vercel and Cloudflare's proxy bring certificates of their own.
  const hasHttps = live?.deployment.route === 'vercel' || live?.entry?.plan.https || config?.proxied
  return siteOrigin(hostname, { https: Boolean(hasHttps) })
}

export function productionOf(record: Stage10Memory, route: DeployRoute): Stage10View['production'] {
  const live = liveRelease(record)
  const version = liveVersion(record)
  const { environment, config } = record
  return {
    hostname: config?.hostname ?? live?.entry?.plan.hostname ?? null,
    url: productionUrl(record),
    live:
      version === null
        ? null
        : {
            version,
            called: live?.entry?.called ?? null,
            at: live?.deployment.finishedAt ?? environment?.lastDeployedAt ?? null,
            by: live?.deployment.triggeredBy ?? null,
          },
    previous: previousOf(record),
    noWayBack: rollbackTarget(record) && !possibleRollback(record) ? (record.goneTarget?.why ?? null) : null,
    health: healthOf(record),
    host: hostOf(record, route),
  }
}

/**
 * The present health of production. What the service has noted at the release counts only while nobody can ask. `isUnseen`: this
 * computer knows how to reach the host, and gets no answer now.
 */
function healthOf({ live, isUnseen, environment }: Stage10Memory): EnvironmentRecord['health'] {
  if (live?.trouble !== undefined) return live.trouble === null ? 'healthy' : 'degraded'
  if (live?.version === null || (!live && isUnseen)) return 'unknown'
  return environment?.health ?? 'unknown'
}

/** What "Roll back" brings back: an earlier version, or the site that the address showed before the first release. */
function previousOf(record: Stage10Memory): Stage10View['production']['previous'] {
  const target = possibleRollback(record)
  const siteToGiveBack = siteBefore(record)
  const deployment = target ?? siteToGiveBack?.release.deployment
  if (!deployment) return null
  return {
    version: siteToGiveBack?.site ?? versionOf(record, deployment),
    deploymentId: deployment.id,
    hostname: addressNow(record),
    until: keptUntil(record, deployment),
  }
}

function hostOf(record: Stage10Memory, route: DeployRoute): string | null {
  const plan = liveRelease(record)?.entry?.plan
  if (route === 'vercel') {
    const { team, project } = plan?.vercel ?? {}
    if (project) return `Vercel · ${team} / ${project}`
    return `Vercel · ${vercelProject(record, record.image?.name)}`
  }
  if (route === 'github_actions') return `GitHub Actions · ${plan?.githubActions?.workflow ?? 'workflow'}`
  return record.host?.host ?? record.environment?.host ?? null
}

/** A release in the list of all releases. */
export function releaseOf(record: Stage10Memory, deployment: Deployment): ReleaseView {
  const { id, result, triggeredBy, createdAt, finishedAt, rollbackTargetDeploymentId: targetId } = deployment
  const target = record.deployments.find(each => each.id === targetId)
  return {
    deploymentId: id,
    version: versionOf(record, deployment),
    called: record.entries[id]?.called ?? null,
    image: record.entries[id]?.plan.image ?? null,
    result,
    rollbackOf: targetId && (target ? versionOf(record, target) : '—'),
    by: triggeredBy,
    createdAt,
    finishedAt,
  }
}

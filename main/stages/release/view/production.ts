// Production: where it is, which version answers there, and which one can be brought back.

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

/** Also on a computer where production isn't set up. Null: it has no address yet. */
export function productionUrl(record: Stage10Memory): string | null {
  const { environment, config } = record
  if (environment?.url) return environment.url
  const live = liveRelease(record)
  const hostname = config?.hostname ?? live?.entry?.plan.hostname
  if (!hostname) return null
  const https = live?.deployment.route === 'vercel' || live?.entry?.plan.https || config?.proxied
  return siteOrigin(Boolean(https), hostname)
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

/** What was true at the release may not be any more. */
function healthOf({ live, isUnseen, environment }: Stage10Memory): EnvironmentRecord['health'] {
  if (live?.trouble !== undefined) return live.trouble === null ? 'healthy' : 'degraded'
  if (live?.version === null || (!live && isUnseen)) return 'unknown'
  return environment?.health ?? 'unknown'
}

function previousOf(record: Stage10Memory): Stage10View['production']['previous'] {
  const target = possibleRollback(record)
  const before = siteBefore(record)
  const deployment = target ?? before?.release.deployment
  if (!deployment) return null
  return {
    version: before?.site ?? versionOf(record, deployment),
    deploymentId: deployment.id,
    hostname: addressNow(record),
    until: keptUntil(record, deployment),
  }
}

function hostOf(record: Stage10Memory, route: DeployRoute): string | null {
  const plan = liveRelease(record)?.entry?.plan
  if (route === 'vercel') {
    const { team, project } = plan?.vercel ?? {}
    return `Vercel · ${project ? `${team} / ${project}` : vercelProject(record, record.image?.name)}`
  }
  if (route === 'github_actions') return `GitHub Actions · ${plan?.githubActions?.workflow ?? 'workflow'}`
  return record.host?.host ?? record.environment?.host ?? null
}

export function releaseOf(record: Stage10Memory, deployment: Deployment): ReleaseView {
  const { id, result, triggeredBy, createdAt, finishedAt, rollbackTargetDeploymentId: to } = deployment
  const target = record.deployments.find(each => each.id === to)
  return {
    deploymentId: id,
    version: versionOf(record, deployment),
    called: record.entries[id]?.called ?? null,
    image: record.entries[id]?.plan.image ?? null,
    result,
    rollbackOf: to && (target ? versionOf(record, target) : '—'),
    by: triggeredBy,
    createdAt,
    finishedAt,
  }
}

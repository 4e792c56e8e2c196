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
  rollbackTarget,
  siteBefore,
  versionOf,
  wayBack,
} from '../record/versions'
import type { ReleaseView, Stage10View } from '../records'

/** Also on a computer where production isn't set up. Null: it has no address yet. */
export function productionUrl(r: Stage10Memory): string | null {
  const { environment, config } = r
  if (environment?.url) return environment.url
  const live = liveRelease(r)
  const hostname = config?.hostname ?? live?.entry?.plan.hostname
  if (!hostname) return null
  const https = live?.deployment.route === 'vercel' || live?.entry?.plan.https || config?.proxied
  return siteOrigin(Boolean(https), hostname)
}

export function productionOf(r: Stage10Memory, route: DeployRoute): Stage10View['production'] {
  const live = liveRelease(r)
  const version = liveVersion(r)
  const { environment, config } = r
  return {
    hostname: config?.hostname ?? live?.entry?.plan.hostname ?? null,
    url: productionUrl(r),
    live:
      version === null
        ? null
        : {
            version,
            called: live?.entry?.called ?? null,
            at: live?.deployment.finishedAt ?? environment?.lastDeployedAt ?? null,
            by: live?.deployment.triggeredBy ?? null,
          },
    previous: previousOf(r),
    noWayBack: rollbackTarget(r) && !wayBack(r) ? (r.gone?.why ?? null) : null,
    health: healthOf(r),
    host: hostOf(r, route),
  }
}

/** What was true at the release may not be any more. */
function healthOf({ live, isUnseen, environment }: Stage10Memory): EnvironmentRecord['health'] {
  if (live?.trouble !== undefined) return live.trouble === null ? 'healthy' : 'degraded'
  if (live?.version === null || (!live && isUnseen)) return 'unknown'
  return environment?.health ?? 'unknown'
}

function previousOf(r: Stage10Memory): Stage10View['production']['previous'] {
  const target = wayBack(r)
  const before = siteBefore(r)
  const deployment = target ?? before?.release.deployment
  if (!deployment) return null
  return {
    version: before?.site ?? versionOf(r, deployment),
    deploymentId: deployment.id,
    hostname: addressNow(r),
    until: keptUntil(r, deployment),
  }
}

function hostOf(r: Stage10Memory, route: DeployRoute): string | null {
  const plan = liveRelease(r)?.entry?.plan
  if (route === 'vercel') {
    const { team, project } = plan?.vercel ?? {}
    return `Vercel · ${project ? `${team} / ${project}` : vercelProject(r, r.image?.name)}`
  }
  if (route === 'github_actions') return `GitHub Actions · ${plan?.githubActions?.workflow ?? 'workflow'}`
  return r.host?.host ?? r.environment?.host ?? null
}

export function releaseOf(r: Stage10Memory, deployment: Deployment): ReleaseView {
  const { id, result, triggeredBy, createdAt, finishedAt, rollbackTargetDeploymentId: to } = deployment
  const target = r.deployments.find(each => each.id === to)
  return {
    deploymentId: id,
    version: versionOf(r, deployment),
    called: r.entries[id]?.called ?? null,
    image: r.entries[id]?.plan.image ?? null,
    result,
    rollbackOf: to && (target ? versionOf(r, target) : '—'),
    by: triggeredBy,
    createdAt,
    finishedAt,
  }
}

// Describes the test environment for the screen: where it runs, which version answers there, and which one is on its way.

import { siteOrigin } from '../../../core/config'
import type { DeployPlan, StepResult } from '../../../deploy/steps/records'
import { succeededDeployments } from '../../common/deploying/deployments'
import { isNotBegun } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { planOf } from '../record/fold'
import { phaseOf } from '../record/phase'
import { liveDeployment, versionOf } from '../record/versions'
import type { Stage08View, StepFact } from '../records'

type Environment = Stage08View['environment']

export function environmentOf(record: Stage08Memory): Environment {
  const [newest] = record.deployments
  const live = liveDeployment(record)
  const { environment, setup } = record
  const newestParts = partsOfNewest(record)

  // Visitors see what the live version has made. If that is the newest one, its log is more exact than what the service has
  // recorded of the environment. Otherwise the record counts: the log then tells of a deployment that has failed.
  const isNewestLive = !live || live.id === newest?.id
  const pick = <T>(fromLog: T | null, recorded: T | null): T | null =>
    isNewestLive ? (fromLog ?? recorded) : (recorded ?? fromLog)
  const asFact = (value: string | null | undefined) => (value ? { value, tone: 'default' as const } : null)

  // An interrupted deployment may answer already, while the record still has the proxy of the version before.
  const isRecordBehind = live !== null && live.id === newest?.id && live.result === 'in_progress'
  const proxy = isRecordBehind ? newestParts.proxy : pick(newestParts.proxy, asFact(environment?.proxy))
  const hasNoProxy =
    !live && newest?.steps.some(({ key, status }) => key === 'configure_proxy' && status === 'failed')
  return {
    hostname: setup?.hostname || newestParts.hostname,
    // Until a deployment has passed, there is nothing to look at.
    url: live || succeededDeployments(record).length ? pick(newestParts.url, environment?.url ?? null) : null,
    live: live && { version: versionOf(record, live), at: live.finishedAt },
    pending: pendingOf(record, live?.id),
    host: pick(newestParts.host, environment?.host ?? null),
    container: pick(newestParts.container, environment?.container ?? null),
    proxy: hasNoProxy ? { value: 'not configured', tone: 'danger' } : proxy,
    dns: pick(newestParts.dns, asFact(environment?.dns)),
  }
}

interface EnvironmentParts {
  hostname: string | null
  url: string | null
  host: string | null
  container: string | null
  proxy: Pick<StepFact, 'value' | 'tone'> | null
  dns: Pick<StepFact, 'value' | 'tone'> | null
}

/** The environment as the newest deployment has made it, by its log. When the deployment has passed, the service records this. */
export function partsOfNewest(record: Stage08Memory): EnvironmentParts {
  const plan = planOf(record)
  const fact = (kind: NonNullable<StepResult['fact']>['kind']) => {
    const event = record.events.findLast(
      each => each.type === 'step' && each.status !== 'failed' && each.fact?.kind === kind,
    )
    if (event?.type !== 'step' || event.status === 'failed' || !event.fact) return null
    return { value: event.fact.value, tone: event.fact.tone }
  }
  return {
    hostname: plan?.hostname || null,
    url: plan && urlOf(plan),
    host: plan?.host ?? null,
    container: fact('container')?.value ?? plan?.githubActions?.workflow ?? null,
    proxy: fact('proxy'),
    dns: fact('dns'),
  }
}

function urlOf({ hostname, https, vercel, githubActions }: DeployPlan): string | null {
  if (hostname) return siteOrigin(hostname, { https })
  return vercel?.url ? `https://${vercel.url}` : (githubActions?.url ?? null)
}

function pendingOf(record: Stage08Memory, liveId: string | undefined): Environment['pending'] {
  const [newest] = record.deployments
  if (!newest || newest.id === liveId) return null
  const version = versionOf(record, newest)
  if (newest.result === 'rolled_back') return { version, state: 'rolled back', tone: 'warning' }
  if (newest.result === 'failed') return { version, state: 'not routed', tone: 'danger' }
  if (newest.result === 'succeeded') return null
  if (phaseOf(record) === 'running') return { version, state: 'deploying', tone: 'default' }
  return isNotBegun(newest)
    ? { version, state: 'waiting', tone: 'default' }
    : { version, state: 'interrupted', tone: 'warning' }
}

// The test environment: where it runs, which version answers there, and which one is on its way.

import { siteOrigin } from '../../../core/config'
import type { DeployPlan, StepResult } from '../../../deploy/steps/records'
import { passed } from '../../common/deploying/deployments'
import { isWaiting } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { planOf } from '../record/fold'
import { phaseOf } from '../record/phase'
import { liveDeployment, versionOf } from '../record/versions'
import type { Stage08View, StepFact } from '../records'

type Environment = Stage08View['environment']

export function environmentOf(record: Stage08Memory): Environment {
  const [newest] = record.deployments
  const live = liveDeployment(record)
  const { environment: known, setup } = record
  const made = madeBy(record)
  // What a failed deployment has made isn't what visitors see.
  const isOwn = !live || live.id === newest?.id
  const pick = <T>(own: T | null, recorded: T | null): T | null =>
    isOwn ? (own ?? recorded) : (recorded ?? own)
  const recorded = (value: string | null | undefined) => (value ? { value, tone: 'default' as const } : null)
  // One that was cut off may answer already, and the records tell of the version before.
  const isAhead = live !== null && live.id === newest?.id && live.result === 'in_progress'
  const proxy = isAhead ? made.proxy : pick(made.proxy, recorded(known?.proxy))
  const hasNoProxy =
    !live && newest?.steps.some(({ key, status }) => key === 'configure_proxy' && status === 'failed')
  return {
    hostname: setup?.hostname || made.hostname,
    // Before anything has passed there, there is nothing to look at.
    url: live || passed(record).length ? pick(made.url, known?.url ?? null) : null,
    live: live && { version: versionOf(record, live), at: live.finishedAt },
    pending: pendingOf(record, live?.id),
    host: pick(made.host, known?.host ?? null),
    container: pick(made.container, known?.container ?? null),
    proxy: hasNoProxy ? { value: 'not configured', tone: 'danger' } : proxy,
    dns: pick(made.dns, recorded(known?.dns)),
  }
}

interface Made {
  hostname: string | null
  url: string | null
  host: string | null
  container: string | null
  proxy: Pick<StepFact, 'value' | 'tone'> | null
  dns: Pick<StepFact, 'value' | 'tone'> | null
}

/** By the newest deployment alone. After it has passed, that is what the service records of the environment. */
export function madeBy(record: Stage08Memory): Made {
  const plan = planOf(record)
  const fact = (kind: NonNullable<StepResult['fact']>['kind']) => {
    const told = record.events.findLast(
      event => event.type === 'step' && event.status !== 'failed' && event.fact?.kind === kind,
    )
    const found = told?.type === 'step' && told.status !== 'failed' ? told.fact : null
    return found && { value: found.value, tone: found.tone }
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
  if (hostname) return siteOrigin(https, hostname)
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
  return isWaiting(newest)
    ? { version, state: 'waiting', tone: 'default' }
    : { version, state: 'interrupted', tone: 'warning' }
}

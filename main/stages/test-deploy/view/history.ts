// What was deployed before, and the merged phases that can be looked at.

import type { Deployment } from '../../../deploy/records'
import { endOf } from '../../common/deploying/deployments'
import { isWaiting } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { phaseOfDeployment } from '../record/deployments'
import { phaseOf } from '../record/phase'
import { liveDeployment, versionOf } from '../record/versions'
import type { PhaseDeploy, Stage08View } from '../records'
import { environmentOf } from './environment'

const RECENT = 5

/** The version that a rollback brings back. */
export function rollbackTo(r: Stage08Memory, { rollbackTargetDeploymentId: id }: Deployment): string | null {
  const target = id && r.deployments.find(each => each.id === id)
  return target ? versionOf(r, target) : ((id && r.index[id]?.version) ?? null)
}

export function recentOf(r: Stage08Memory): Stage08View['recent'] {
  const live = liveDeployment(r)
  const phase = phaseOf(r)
  const stateOf = (deployment: Deployment): Stage08View['recent'][number]['state'] => {
    const begins = phase === 'running' && deployment.id === r.deployments[0]?.id
    if (deployment.result === 'in_progress') return isWaiting(deployment) && !begins ? 'waiting' : 'running'
    if (deployment.result !== 'succeeded') return deployment.result
    return deployment.id === live?.id ? 'live' : 'replaced'
  }
  return r.deployments.slice(0, RECENT).map(deployment => ({
    id: deployment.id,
    version: versionOf(r, deployment),
    at: endOf(deployment),
    state: stateOf(deployment),
    phase: phaseOfDeployment(r, deployment),
    rollbackOf: rollbackTo(r, deployment),
  }))
}

/** The newest of each phase. */
export function phaseDeploysOf(r: Stage08Memory): PhaseDeploy[] {
  const live = liveDeployment(r)
  const [newest] = r.deployments
  const phase = phaseOf(r)
  const stateOf = (deployment: Deployment): PhaseDeploy['state'] => {
    if (deployment.result === 'in_progress') {
      if (deployment.id === newest?.id && phase === 'running') return 'running'
      return isWaiting(deployment) ? 'waiting' : 'interrupted'
    }
    if (deployment.result === 'failed') return 'failed'
    return deployment.id === live?.id ? 'live' : 'replaced'
  }
  const deploys = new Map<number, PhaseDeploy>()
  for (const deployment of r.deployments) {
    const number = phaseOfDeployment(r, deployment)?.number
    if (number === undefined || deploys.has(number)) continue
    const state = stateOf(deployment)
    deploys.set(number, {
      phase: number,
      deploymentId: deployment.id,
      version: versionOf(r, deployment),
      state,
      at: endOf(deployment),
      url: state === 'live' ? environmentOf(r).url : null,
    })
  }
  const asked = r.phaseRequest
  const isUnderWay =
    newest?.result === 'in_progress' && phaseOfDeployment(r, newest)?.number === asked?.number
  if (asked && !isUnderWay) {
    const at = r.working?.since ?? new Date().toISOString()
    const version = asked.sha.slice(0, 7)
    deploys.set(asked.number, {
      phase: asked.number,
      deploymentId: '',
      version,
      state: 'waiting',
      at,
      url: null,
    })
  }
  return [...deploys.values()].sort((one, other) => one.phase - other.phase)
}

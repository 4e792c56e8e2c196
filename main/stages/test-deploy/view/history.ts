// Lists the latest deployments, and the previews of merged phases, for the screen.

import type { Deployment } from '../../../deploy/records'
import { endOf } from '../../common/deploying/deployments'
import { isNotBegun } from '../../common/deploying/ours'
import type { Stage08Memory } from '../memory'
import { phaseOfDeployment } from '../record/deployments'
import { phaseOf } from '../record/phase'
import { liveDeployment, versionOf } from '../record/versions'
import type { PhaseDeploy, Stage08View } from '../records'
import { environmentOf } from './environment'

/** How many of the latest deployments are listed. */
const MOST_RECENT = 5

/** The version that this deployment brings back. Null: it is no rollback, or the version isn't known. */
export function rollbackTo(
  record: Stage08Memory,
  { rollbackTargetDeploymentId: id }: Deployment,
): string | null {
  const target = id && record.deployments.find(each => each.id === id)
  return target ? versionOf(record, target) : ((id && record.index[id]?.version) ?? null)
}

export function recentOf(record: Stage08Memory): Stage08View['recent'] {
  const live = liveDeployment(record)
  const isStageAtWork = phaseOf(record) === 'running'
  const stateOf = (deployment: Deployment): Stage08View['recent'][number]['state'] => {
    // What the stage works on is its newest deployment. That counts as running even before its first step has begun.
    const isBeingMade = isStageAtWork && deployment.id === record.deployments[0]?.id
    if (deployment.result === 'in_progress') {
      return isNotBegun(deployment) && !isBeingMade ? 'waiting' : 'running'
    }
    if (deployment.result !== 'succeeded') return deployment.result
    return deployment.id === live?.id ? 'live' : 'replaced'
  }
  return record.deployments.slice(0, MOST_RECENT).map(deployment => ({
    id: deployment.id,
    version: versionOf(record, deployment),
    at: endOf(deployment),
    state: stateOf(deployment),
    phase: phaseOfDeployment(record, deployment),
    rollbackOf: rollbackTo(record, deployment),
  }))
}

/** The newest preview of each merged phase. */
export function phaseDeploysOf(record: Stage08Memory): PhaseDeploy[] {
  const live = liveDeployment(record)
  const [newest] = record.deployments
  const isStageAtWork = phaseOf(record) === 'running'
  const stateOf = (deployment: Deployment): PhaseDeploy['state'] => {
    if (deployment.result === 'in_progress') {
      if (deployment.id === newest?.id && isStageAtWork) return 'running'
      return isNotBegun(deployment) ? 'waiting' : 'interrupted'
    }
    if (deployment.result === 'failed') return 'failed'
    return deployment.id === live?.id ? 'live' : 'replaced'
  }

  const deploys = new Map<number, PhaseDeploy>()
  for (const deployment of record.deployments) {
    const number = phaseOfDeployment(record, deployment)?.number
    if (number === undefined || deploys.has(number)) continue
    const state = stateOf(deployment)
    deploys.set(number, {
      phase: number,
      deploymentId: deployment.id,
      version: versionOf(record, deployment),
      state,
      at: endOf(deployment),
      url: state === 'live' ? environmentOf(record).url : null,
    })
  }

  // The phase that the user has asked for last waits until its deployment is under way.
  const { phaseRequest } = record
  const isUnderWay =
    newest?.result === 'in_progress' && phaseOfDeployment(record, newest)?.number === phaseRequest?.number
  if (phaseRequest && !isUnderWay) {
    const at = record.working?.since ?? new Date().toISOString()
    const version = phaseRequest.sha.slice(0, 7)
    deploys.set(phaseRequest.number, {
      phase: phaseRequest.number,
      deploymentId: '',
      version,
      state: 'waiting',
      at,
      url: null,
    })
  }
  return [...deploys.values()].sort((one, other) => one.phase - other.phase)
}

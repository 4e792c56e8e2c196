// Shows the steps of the newest release, or of the next one while none has begun.

import type { Deployment, DeployRoute } from '../../../deploy/records'
import { durationOf, stageRoute, stepKeysOf } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { stepEvent } from '../record/fold'
import type { ReleaseStepView, Stage10Phase } from '../records'
import { stepLabel, stepTool } from './labels'
import { plannedDetail } from './planned'

/** Phases in which the newest release is shown. In all others it is the next one. */
const SHOWS_NEWEST: readonly Stage10Phase[] = ['running', 'interrupted', 'failed', 'live']

/** The release whose steps are shown. Null: those of the next release are. */
const shownDeployment = (record: Stage10Memory, phase: Stage10Phase): Deployment | null =>
  (SHOWS_NEWEST.includes(phase) && record.deployments[0]) || null

export const shownRoute = (record: Stage10Memory, phase: Stage10Phase): DeployRoute =>
  shownDeployment(record, phase)?.route ?? stageRoute(record)

export function stepsOf(record: Stage10Memory, phase: Stage10Phase): ReleaseStepView[] {
  const deployment = shownDeployment(record, phase)
  const route = shownRoute(record, phase)
  return stepKeysOf(deployment, route).map(key => {
    const step = deployment?.steps.find(each => each.key === key)
    const lastEvent = deployment && stepEvent(record, deployment.id, key)
    const status = step?.status ?? 'pending'
    // While a step is tried again, the event of its last attempt doesn't count.
    const lastDetail = lastEvent?.status === status ? lastEvent.detail : null
    return {
      key,
      label: stepLabel(record, route, key),
      ...stepTool(key),
      status,
      detail: lastDetail ?? plannedDetail(record, key, route),
      durationMs: durationOf(step),
      error: step?.error ?? null,
      likelyCauses: step?.likelyCauses ?? [],
    }
  })
}

// The steps of the newest release, or of the one to come.

import type { Deployment, DeployRoute } from '../../../deploy/records'
import { durationOf, stageRoute, stepKeysOf } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { stepEvent } from '../record/fold'
import type { ReleaseStepView, Stage10Phase } from '../records'
import { stepLabel, stepTool } from './labels'
import { plannedDetail } from './planned'

const SHOWS_NEWEST: readonly Stage10Phase[] = ['running', 'interrupted', 'failed', 'live']

/** Null: what is shown is the release to come. */
const shownDeployment = (record: Stage10Memory, phase: Stage10Phase): Deployment | null =>
  (SHOWS_NEWEST.includes(phase) && record.deployments[0]) || null

export const shownRoute = (record: Stage10Memory, phase: Stage10Phase): DeployRoute =>
  shownDeployment(record, phase)?.route ?? stageRoute(record)

export function stepsOf(record: Stage10Memory, phase: Stage10Phase): ReleaseStepView[] {
  const deployment = shownDeployment(record, phase)
  const route = shownRoute(record, phase)
  return stepKeysOf(deployment, route).map(key => {
    const step = deployment?.steps.find(each => each.key === key)
    const told = deployment && stepEvent(record, deployment.id, key)
    const status = step?.status ?? 'pending'
    // One that is tried again hasn't come to another end yet.
    const end = told?.status === status ? told.detail : null
    return {
      key,
      label: stepLabel(record, route, key),
      ...stepTool(key),
      status,
      detail: end ?? plannedDetail(record, key, route),
      durationMs: durationOf(step),
      error: step?.error ?? null,
      likelyCauses: step?.likelyCauses ?? [],
    }
  })
}

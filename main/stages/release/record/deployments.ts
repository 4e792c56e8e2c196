// The releases of a project, as the record holds them: the newest one is what the stage is about.

import { deployRouteOf } from '../../../core/bridge/test-deploy'
import type { Deployment, DeployRoute, DeployStepKey } from '../../../deploy/records'
import { ROUTE_STEPS, STEP_META } from '../../../deploy/steps/table'
import type { Stage10Memory } from '../memory'

/** The way that the stage takes now. An older release may have taken another one. */
export const stageRoute = ({ stage }: Pick<Stage10Memory, 'stage'>): DeployRoute => deployRouteOf(stage.tools)

/** Those that this version of the application knows. */
export function stepKeysOf(deployment: Deployment | null, route: DeployRoute): DeployStepKey[] {
  const known = deployment?.steps.map(({ key }) => key).filter(key => Object.hasOwn(STEP_META, key)) ?? []
  return known.length ? known : [...ROUTE_STEPS[route]]
}

/** A new release becomes the newest; what was said by the steps of the one before is its own. */
export function putDeployment(r: Stage10Memory, deployment: Deployment): void {
  const at = r.deployments.findIndex(({ id }) => id === deployment.id)
  if (at >= 0) r.deployments = r.deployments.with(at, deployment)
  else Object.assign(r, { deployments: [deployment, ...r.deployments], lines: new Map() })
}

/** The runs whose logs tell of a release, the newest first. */
export const runsOfDeployment = ({ runIds }: Pick<Deployment, 'runIds'>): string[] => [...runIds].reverse()

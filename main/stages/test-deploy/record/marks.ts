// Notices which parts of the setup have changed since a deployment was planned: what depends on them is done again.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { ROUTE_STEPS } from '../../../../common/deployments'
import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { SetupMarks } from '../../../deploy/steps/records'
import { markOf } from '../../common/deploying/setup/fields'
import { isHosted } from './deployments'

/** The marks are kept in the plan. */
export function setupMarks(setup: DeploySetup, route: DeployRoute): SetupMarks {
  return {
    build: markOf(setup, isHosted(route) ? 'service' : 'build'),
    container: isHosted(route) ? '' : markOf(setup, 'container'),
    proxy: markOf(setup, 'proxy'),
    dns: markOf(setup, 'dns'),
    smoke: markOf(setup, 'smoke'),
  }
}

const DOCKER: [part: keyof SetupMarks, step: DeployStepKey][] = [
  ['build', 'build_image'],
  ['container', 'start_container'],
  ['proxy', 'configure_proxy'],
  ['dns', 'create_dns'],
  ['smoke', 'smoke_test'],
]

/** The first steps that need what has changed. */
export function changedSteps(
  before: SetupMarks | undefined,
  setup: DeploySetup | null,
  route: DeployRoute,
): DeployStepKey[] {
  if (!before || !setup) return []
  const now = setupMarks(setup, route)
  const [first] = ROUTE_STEPS[route] as [DeployStepKey]
  return DOCKER.filter(([part]) => before[part] !== now[part]).flatMap(([part, step]) => {
    if (!isHosted(route)) return step
    if (part === 'build') return first
    return part === 'smoke' ? 'smoke_test' : 'create_dns'
  })
}

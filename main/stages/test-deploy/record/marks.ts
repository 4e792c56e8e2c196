// Notices which parts of the setup have changed since a deployment was planned. The steps that depend on them are done again.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { ROUTE_STEPS } from '../../../../common/deployments'
import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { SetupMarks } from '../../../deploy/steps/records'
import { markOf } from '../../common/deploying/setup/fields'
import { isHosted } from './deployments'

/** A digest of each part of the setup. The plan keeps them, to be compared later. */
export function setupMarks(setup: DeploySetup, route: DeployRoute): SetupMarks {
  return {
    // Hosting services build with other fields, and have no container.
    build: markOf(setup, isHosted(route) ? 'service' : 'build'),
    container: isHosted(route) ? '' : markOf(setup, 'container'),
    proxy: markOf(setup, 'proxy'),
    dns: markOf(setup, 'dns'),
    smoke: markOf(setup, 'smoke'),
  }
}

/** On the test host: the first step that uses a part of the setup. */
const STEPS_BY_PART: [part: keyof SetupMarks, step: DeployStepKey][] = [
  ['build', 'build_image'],
  ['container', 'start_container'],
  ['proxy', 'configure_proxy'],
  ['dns', 'create_dns'],
  ['smoke', 'smoke_test'],
]

/** For each changed part of the setup, the first step that uses it. */
export function changedSteps(
  plannedMarks: SetupMarks | undefined,
  setup: DeploySetup | null,
  route: DeployRoute,
): DeployStepKey[] {
  if (!plannedMarks || !setup) return []
  const currentMarks = setupMarks(setup, route)
  const [first] = ROUTE_STEPS[route] as [DeployStepKey]
  return STEPS_BY_PART.filter(([part]) => plannedMarks[part] !== currentMarks[part]).flatMap(
    ([part, step]) => {
      if (!isHosted(route)) return step
      // Hosting services have other steps. The first one uses all that they build with.
      if (part === 'build') return first
      return part === 'smoke' ? 'smoke_test' : 'create_dns'
    },
  )
}

// Notices which parts of the setup have changed since a deployment was planned: what depends on them is done again.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import type { DeploySetup } from '../../../deploy/setup'
import { containerMark, shortHash } from '../../../deploy/steps/names'
import type { SetupMarks } from '../../../deploy/steps/records'
import { slowDigest } from '../../../deploy/steps/slow-digest'
import { ROUTE_STEPS } from '../../../deploy/steps/table'
import { isHosted } from './deployments'

/** They are kept in the plan. */
export function setupMarks(setup: DeploySetup, route: DeployRoute): SetupMarks {
  const { hostname, forwardHost = null, dnsTarget = null, proxied, smokePaths, compose, dockerfile } = setup
  const { env, vercel = null, githubActions = null } = setup
  const variables = Object.entries(env).sort(([one], [other]) => one.localeCompare(other))
  // A hosting service builds the variables in.
  const build = isHosted(route)
    ? [slowDigest(variables), vercel, githubActions]
    : [compose ? null : (dockerfile ?? 'Dockerfile'), compose?.file ?? null]
  return {
    build: shortHash(build),
    container: isHosted(route) ? '' : containerMark(setup),
    proxy: shortHash([hostname, forwardHost]),
    dns: shortHash([hostname, dnsTarget, proxied]),
    smoke: shortHash(smokePaths),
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

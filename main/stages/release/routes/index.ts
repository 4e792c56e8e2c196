// The functions that do the steps of a release, for each route to production.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import { DOCKER_STEPS } from './docker'
import { ACTIONS_STEPS } from './github-actions/steps'
import type { ReleaseStep } from './records'
import { VERCEL_STEPS } from './vercel/steps'

export const RELEASE_STEPS: Record<DeployRoute, Partial<Record<DeployStepKey, ReleaseStep>>> = {
  docker: DOCKER_STEPS,
  vercel: VERCEL_STEPS,
  github_actions: ACTIONS_STEPS,
}

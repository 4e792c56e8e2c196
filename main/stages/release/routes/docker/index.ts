// The steps of a release onto the user's own host.

import type { DeployStepKey } from '../../../../deploy/records'
import { STEP_FUNCTIONS } from '../../../../deploy/step-functions'
import type { ReleaseStep } from '../records'

const { start_container, configure_proxy, create_dns, smoke_test } = STEP_FUNCTIONS.docker

export const DOCKER_STEPS: Partial<Record<DeployStepKey, ReleaseStep>> = {
  build_image: async ({ plan }) => ({ detail: `${plan.image} on ${plan.host}` }),
  push: async () => ({ skipped: true, detail: 'No migration command in the production setup: skipped' }),
  ...{ start_container, configure_proxy, create_dns, smoke_test },
}

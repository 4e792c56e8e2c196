// What does each step of each way onto a server.

import { smokeTest } from './checks/smoke-test'
import { ACTIONS_STEPS } from './github-actions/steps'
import { isFitToBeSeen } from './host/fit-to-be-seen'
import { HOST_STEPS } from './host/steps'
import { configureProxy } from './publish/configure-proxy'
import { createDns } from './publish/create-dns'
import type { DeployRoute, DeployStepKey } from './records'
import type { StepFunction } from './steps/records'
import { VERCEL_STEPS } from './vercel/steps'

export const STEP_FUNCTIONS: Record<DeployRoute, Partial<Record<DeployStepKey, StepFunction>>> = {
  docker: {
    ...HOST_STEPS,
    async configure_proxy(context) {
      await isFitToBeSeen(context)
      return configureProxy(context)
    },
    create_dns: context => createDns(context),
    smoke_test: context => smokeTest(context),
  },
  vercel: VERCEL_STEPS,
  github_actions: ACTIONS_STEPS,
}

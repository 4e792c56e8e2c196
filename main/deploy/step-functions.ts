// The function that does each step, for each route by which a product gets onto a server.

import { smokeTest } from './checks/smoke-test'
import { ACTIONS_STEPS } from './github-actions/steps'
import { mustBeFitToBeSeen } from './host/fit-to-be-seen'
import { HOST_STEPS } from './host/steps'
import { configureProxy } from './publish/configure-proxy'
import { createDns } from './publish/create-dns'
import type { DeployRoute, DeployStepKey } from './records'
import type { StepFunction } from './steps/records'
import { assignAddress, vercelDns } from './vercel/address'
import { buildOnVercel } from './vercel/build'
import { prepareProject } from './vercel/prepare-project'
import { vercelSmokeTest } from './vercel/smoke-test'

export const STEP_FUNCTIONS: Record<DeployRoute, Partial<Record<DeployStepKey, StepFunction>>> = {
  docker: {
    ...HOST_STEPS,
    async configure_proxy(context) {
      // The proxy is about to lead visitors to the new version.
      await mustBeFitToBeSeen(context)
      return configureProxy(context)
    },
    create_dns: context => createDns(context),
    smoke_test: context => smokeTest(context),
  },
  vercel: {
    vercel_project: context => prepareProject(context),
    vercel_deploy: context => buildOnVercel(context),
    create_dns: context => vercelDns(context),
    vercel_domain: context => assignAddress(context),
    smoke_test: context => vercelSmokeTest(context),
  },
  github_actions: ACTIONS_STEPS,
}

// The steps of the way onto Vercel.

import type { StepFunction } from '../steps/records'
import { assignAddress, vercelDns } from './address'
import { buildOnVercel } from './build'
import { prepareProject } from './prepare-project'
import { vercelSmokeTest } from './smoke-test'

export const VERCEL_STEPS = {
  vercel_project: context => prepareProject(context),
  vercel_deploy: context => buildOnVercel(context),
  create_dns: context => vercelDns(context),
  vercel_domain: context => assignAddress(context),
  smoke_test: context => vercelSmokeTest(context),
} satisfies Record<string, StepFunction>

// Names the steps of a release for people. The steps have the keys of the test deployment's, but some do something else for production.

import type { DeployRoute, DeployStepKey } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { Stage10Memory } from '../memory'
import type { Stage10View } from '../records'

const LABELS: Record<DeployStepKey, string> = {
  build_image: 'Pull image on the production host',
  push: 'Run migrations',
  start_container: 'Start new container next to the live one',
  configure_proxy: 'Switch the proxy to the new container',
  create_dns: 'Point the production name at the proxy',
  smoke_test: 'Smoke test the production URL',
  vercel_project: 'Prepare the Vercel project',
  vercel_deploy: 'Build the release on Vercel next to the live one',
  vercel_domain: 'Switch the production name to the new deployment',
  github_actions_workflow: 'Select the production workflow',
  github_actions_run: 'Run the production workflow',
}

/** Names for `create_dns` on the routes without a proxy of the user's. */
const POINT_LABELS: Partial<Record<DeployRoute, string>> = {
  vercel: 'Point the production name at Vercel',
  github_actions: 'Point the production name at the workflow’s URL',
}

/** Why the live version has to stop before the next one starts: for its fixed ports, or for its database. Null: it doesn't have to. */
export const stopsFirst = ({
  config,
  local: localChecks,
}: Pick<Stage10Memory, 'config' | 'local'>): Stage10View['stopsFirst'] => {
  if (config?.ports.length) return 'ports'
  // This check is only there when visitors won't be served throughout, since the live version has the stored data for itself.
  if (localChecks.served_throughout) return 'data'
  return null
}

const REPLACE_LABELS = {
  ports: 'Replace the live container on the same ports',
  data: 'Replace the live container, which has the data for itself',
}

export function stepLabel(
  record: Pick<Stage10Memory, 'config' | 'local'>,
  route: DeployRoute,
  key: DeployStepKey,
): string {
  const why = key === 'start_container' && stopsFirst(record)
  if (why) return REPLACE_LABELS[why]
  return (key === 'create_dns' && POINT_LABELS[route]) || LABELS[key]
}

export const stepTool = (key: DeployStepKey): { toolId: string; tool: string } => {
  const { toolId, tool } = STEP_META[key]
  return { toolId, tool }
}

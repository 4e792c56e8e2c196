// For the tests of releases: versions that are ready to go out as far as the services know, without having gone all the way.

import { ROUTE_STEPS } from '../../../../common/deployments'
import type { DeployRoute } from '../../../deploy/records'
import { createDeployment, finishDeployment, updateStep } from '../../../deploy/service'
import { approveStage, patchRun, startRun } from '../../../session'
import { must } from '../../../session/for-tests'

export async function passesTest(
  projectId: string,
  version: { imageTag: string; commit: string },
  route: DeployRoute = 'docker',
): Promise<void> {
  const { id } = must(await createDeployment(projectId, { environment: 'test', route, ...version }))
  for (const key of ROUTE_STEPS[route]) must(await updateStep(id, key, { status: 'succeeded' }))
  must(await finishDeployment(id, 'succeeded'))
}

/** Has the stage run and its result approved, as far as the services know. */
export async function approves(projectId: string, stageNumber: number): Promise<void> {
  const run = must(await startRun(projectId, stageNumber, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(projectId, stageNumber, {}))
}

// What goes out next: the version that the test environment has shown last.

import type { Deployment } from '../../../deploy/records'
import { imageName, slugOf } from '../../../deploy/steps/names'
import type { DeployPlan } from '../../../deploy/steps/records'
import { getRunLogsAfter } from '../../../session'
import { parseLine } from '../../common/log'
import { type DeploymentIndex, readIndex } from '../../test-deploy/record/index-file'
import { eventIn } from '../../test-deploy/record/log'
import { wholeCommit } from '../../test-deploy/record/versions'
import type { Stage10Memory } from '../memory'
import type { ReleaseImage } from '../records'
import { isImage } from './entry'
import { endOf } from './versions'

type Known = Pick<Stage10Memory, 'project' | 'testSetup'>

/** `deployments`: those of the test environment. A phase that can only be looked at was never tested. */
export async function readImage(r: Known, deployments: readonly Deployment[]): Promise<ReleaseImage | null> {
  const [newest] = deployments
    .filter(({ result }) => result === 'succeeded')
    .sort((one, other) => endOf(other).localeCompare(endOf(one)))
  if (!newest || newest.source) return null
  const [plan, index] = await Promise.all([planOf(newest), readIndex(r.project.id)])
  return imageOf(r, newest, plan, index[newest.id])
}

/** What a stack's own image is called, only its build has found out. Null: the log can't be read. */
async function planOf({ id, runIds }: Deployment): Promise<DeployPlan | null> {
  const run = runIds.at(-1)
  const log = run ? await getRunLogsAfter(run, 0, 'system') : null
  const plans = (log?.ok ? log.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, '', 0, ts)
    const event = line && eventIn(line)
    return event?.type === 'plan' && event.plan.deploymentId === id ? event.plan : []
  })
  const plan = plans.at(-1)
  return plan && isImage(plan.image) ? plan : null
}

function imageOf(
  { project, testSetup }: Known,
  { id, route, imageTag, commit }: Deployment,
  plan: DeployPlan | null,
  known: DeploymentIndex[string] | undefined,
): ReleaseImage | null {
  const sha = wholeCommit(known?.sha) ?? commit
  const tag = imageTag?.slice(imageTag.lastIndexOf(':') + 1)
  const version = known?.version || tag || (/^[\da-f]{7,40}$/i.test(sha ?? '') ? sha?.slice(0, 7) : null)
  if (!version) return null
  const otherwise = {
    docker: () => `${imageName(project)}:${version}`,
    vercel: () => `vercel:${testSetup?.vercel?.project ?? slugOf(project)}`,
    github_actions: () => `github-actions:${testSetup?.githubActions?.workflow ?? 'workflow'}`,
  }
  const name = plan?.image ?? known?.image ?? otherwise[route]()
  return { name, version, commit: sha, deploymentId: id }
}

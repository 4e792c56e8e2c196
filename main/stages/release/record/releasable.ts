// What goes out next: the version that the test environment has shown last.

import type { Deployment } from '../../../deploy/records'
import { imageName, slugOf, vercelProjectIn } from '../../../deploy/steps/names'
import { succeededDeployments, wholeCommit } from '../../common/deploying/deployments'
import { type Deployed, whatWasDeployed } from '../../test-deploy'
import type { Stage10Memory } from '../memory'
import type { ReleaseImage } from '../records'
import { isImage } from './entry'

type Known = Pick<Stage10Memory, 'project' | 'testSetup'>

/** The test environment's, also when the repository is called otherwise by now. */
export const vercelProject = ({ project, testSetup }: Known, image: string | undefined): string =>
  testSetup?.vercel?.project ?? vercelProjectIn(image) ?? slugOf(project)

/** `deployments`: those of the test environment. A phase that can only be looked at was never tested. */
export async function readImage(
  record: Known,
  deployments: readonly Deployment[],
): Promise<ReleaseImage | null> {
  const [newest] = succeededDeployments({ deployments })
  if (!newest || newest.source) return null
  return imageOf(record, newest, await whatWasDeployed(record.project.id, newest))
}

function imageOf(
  { project, testSetup }: Known,
  { id, route, imageTag, commit }: Deployment,
  { plan, indexEntry: known, given }: Deployed,
): ReleaseImage | null {
  const sha = wholeCommit(known.sha) ?? commit
  const tag = imageTag?.slice(imageTag.lastIndexOf(':') + 1)
  const version = known.version || tag || (/^[\da-f]{7,40}$/i.test(sha ?? '') ? sha?.slice(0, 7) : null)
  if (!version) return null
  const otherwise = {
    docker: () => `${imageName(project)}:${version}`,
    vercel: () => `vercel:${vercelProject({ project, testSetup }, known.image)}`,
    github_actions: () => `github-actions:${testSetup?.githubActions?.workflow ?? 'workflow'}`,
  }
  // The release's first step may have had to take another project than the planned one.
  const built = plan?.vercel ? `vercel:${plan.vercel.project}` : plan?.image
  const name = (built && isImage(built) ? built : known.image) ?? otherwise[route]()
  const services = plan?.compose?.stack
  return {
    name,
    version,
    commit: sha,
    deploymentId: id,
    ...(services?.length && { services }),
    ...(given && { given }),
  }
}

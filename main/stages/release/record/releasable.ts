// Finds the version that goes out next: the last one that has passed the test environment.

import type { Deployment } from '../../../deploy/records'
import { imageName, slugOf, vercelProjectIn } from '../../../deploy/steps/names'
import { succeededDeployments, wholeCommit } from '../../common/deploying/deployments'
import { type Deployed, whatWasDeployed } from '../../test-deploy'
import type { Stage10Memory } from '../memory'
import type { ReleaseImage } from '../records'
import { isImage } from './entry'

type ImageSources = Pick<Stage10Memory, 'project' | 'testSetup'>

/** The Vercel project of the test environment. Without one, its name is made from the repository's. `image` is as "vercel:shop". */
export const vercelProject = ({ project, testSetup }: ImageSources, image: string | undefined): string =>
  testSetup?.vercel?.project ?? vercelProjectIn(image) ?? slugOf(project)

/**
 * `deployments` are those to the test environment. Null: none has passed, nobody knows the version of the last that has, or that is a
 * preview of a single phase, which was never tested.
 */
export async function readImage(
  record: ImageSources,
  deployments: readonly Deployment[],
): Promise<ReleaseImage | null> {
  const [newest] = succeededDeployments({ deployments })
  if (!newest || newest.source) return null
  return imageOf(record, newest, await whatWasDeployed(record.project.id, newest))
}

/**
 * `indexEntry` is what only this computer knows of the deployment, and `given` names what its container had besides the image, as
 * variables. Null: nobody knows which version it was.
 */
function imageOf(
  { project, testSetup }: ImageSources,
  { id, route, imageTag, commit, features }: Deployment,
  { plan, indexEntry, given }: Deployed,
): ReleaseImage | null {
  const sha = wholeCommit(indexEntry.sha) ?? commit
  const tag = imageTag?.slice(imageTag.lastIndexOf(':') + 1)
  const version = indexEntry.version || tag || (/^[\da-f]{7,40}$/i.test(sha ?? '') ? sha?.slice(0, 7) : null)
  if (!version) return null
  const defaultNames = {
    docker: () => `${imageName(project)}:${version}`,
    vercel: () => `vercel:${vercelProject({ project, testSetup }, indexEntry.image)}`,
    github_actions: () => `github-actions:${testSetup?.githubActions?.workflow ?? 'workflow'}`,
  }

  // What was really built counts: the deployment may have had to take another Vercel project than the planned one.
  const built = plan?.vercel ? `vercel:${plan.vercel.project}` : plan?.image
  const name = (built && isImage(built) ? built : indexEntry.image) ?? defaultNames[route]()
  const services = plan?.compose?.stack
  return {
    name,
    version,
    commit: sha,
    deploymentId: id,
    ...(features && { features }),
    ...(services?.length && { services }),
    ...(given && { given }),
  }
}

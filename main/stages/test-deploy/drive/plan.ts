// Makes the plan of a deployment before its first step: what is deployed, how, and where to. When a deployment goes on, the
// plan keeps what the steps of the earlier try have found out.

import type { SshHost } from '../../../../common/connections'
import type { DeploySetup } from '../../../../common/deploy-setup'
import { rememberHostPlatform } from '../../../agents'
import { hostLabel, ssh } from '../../../connectors'
import type { Env } from '../../../core/platform'
import type { Deployment } from '../../../deploy/records'
import { containerName, imageName, slugOf, stackName, vercelProjectIn } from '../../../deploy/steps/names'
import type { ComposePlan, DeployPlan, SetupMarks, VercelPlan } from '../../../deploy/steps/records'
import type { Stage08Memory } from '../memory'
import { whatWasDeployed } from '../record/deployed'
import { planOf } from '../record/fold'
import { setupMarks } from '../record/marks'
import { versionOf } from '../record/versions'
import type { DeploymentIndexEntry } from '../records'

export interface ChosenDeployment {
  deployment: Deployment
  /** The commit to deploy. Null for a rollback to a version whose commit isn't known. */
  sha: string | null
  /** For a rollback: what is known of the version that it brings back. */
  target?: DeploymentIndexEntry
}

/** Stands in for the setup where there is none: a hosting service can do without. */
const NO_SETUP: DeploySetup = {
  hostname: '',
  containerPort: null,
  proxied: false,
  smokePaths: ['/'],
  dockerfile: null,
  env: {},
}

interface Place {
  env: Env
  signal: AbortSignal
}

export async function makePlan(
  record: Stage08Memory,
  chosen: ChosenDeployment,
  place: Place,
): Promise<DeployPlan> {
  const { setup } = record
  const { deployment, sha } = chosen
  const { id: deploymentId, route } = deployment
  const newest = planOf(record)
  const earlier = newest?.deploymentId === deploymentId && newest.route === route ? newest : null
  const version = sha?.slice(0, 7) ?? chosen.target?.version ?? versionOf(record, deployment)
  // A digest of each part of the setup: steps whose part has changed since this plan are done again.
  const marks = setupMarks(setup ?? NO_SETUP, route)
  const common = {
    // The steps find these out, or change them. An earlier try may have done so already.
    previous: null,
    proxyId: null,
    hostPort: null,
    changes: [],
    ...earlier,
    deploymentId,
    route,
    sha,
    version,
    hostname: setup?.hostname ?? '',
    marks,
  }

  if (route === 'vercel') {
    return { ...common, ...NO_CONTAINER, ...(await vercelPlan(record, deployment, earlier, marks)) }
  }
  if (route === 'github_actions') return { ...common, ...NO_CONTAINER, ...githubActionsPlan(record, earlier) }
  return { ...common, ...(await hostPlan(record, chosen, earlier, version, place)) }
}

// ── On the test host ─────────────────────────────────────────────────────────────────────────────────────────────

async function hostPlan(
  record: Stage08Memory,
  chosen: ChosenDeployment,
  earlier: DeployPlan | null,
  version: string,
  place: Place,
) {
  const { project, setup, host } = record
  const compose = composePlan(record, chosen, earlier)
  const isSameCompose =
    earlier?.compose?.file === compose?.file && earlier?.compose?.service === compose?.service
  const isBuilt = chosen.deployment.steps.some(
    ({ key, status }) => key === 'build_image' && status === 'succeeded',
  )
  const hostFacts = host && !(earlier && isBuilt) ? await askHost(host, place) : null
  return {
    image: earlier && isSameCompose ? earlier.image : `${imageName(project)}:${version}`,
    platform: hostFacts?.platform ?? earlier?.platform ?? 'linux/amd64',
    container: earlier?.container ?? containerName(project, 'test', version),
    containerPort: setup?.containerPort ?? 0,
    forwardHost: setup?.forwardHost || host?.host || '',
    host: earlier?.host ?? hostFacts?.label ?? (host ? hostLabel(host) : ''),
    https: earlier?.https ?? Boolean(setup?.proxied),
    dockerfile: setup?.dockerfile || 'Dockerfile',
    compose,
  }
}

/** Null: the product runs in a single container. A rollback uses the compose file that its version was deployed with. */
function composePlan(
  { project, setup }: Stage08Memory,
  { target }: ChosenDeployment,
  earlier: DeployPlan | null,
): ComposePlan | null {
  const chosen = target?.compose === undefined ? setup?.compose : target.compose
  if (!chosen) return null
  const { file, service } = chosen
  const earlierCompose = earlier?.compose
  const isSame = earlierCompose?.file === file && earlierCompose.service === service
  return {
    file,
    service,
    project: stackName(project, 'test'),
    ...(isSame ? { images: earlierCompose.images, stack: earlierCompose.stack } : { images: [], stack: [] }),
  }
}

/** Asks the host for its name and platform. Null where it doesn't answer: the steps will tell what is wrong with it. */
async function askHost(host: SshHost, { env, signal }: Place) {
  const command = `hostname; docker version --format '{{.Server.Os}}/{{.Server.Arch}}'`
  const { code, stdout } = await ssh(host, command, env, { timeoutMs: 45_000, signal })
  const [name = '', platform = ''] = stdout.split('\n').map(line => line.trim())
  const isKnown = code === 0 && /^linux\/[\w-]+$/.test(platform)
  if (isKnown) rememberHostPlatform(host, platform)
  return {
    platform: isKnown ? platform : null,
    label: name && name !== host.host ? `${name} (${host.host})` : null,
  }
}

// ── At a hosting service ─────────────────────────────────────────────────────────────────────────────────────────

/** The fields of a plan that only the test host needs. */
const NO_CONTAINER = {
  container: '',
  containerPort: 0,
  forwardHost: '',
  https: true,
  dockerfile: '',
  compose: null,
}

async function vercelPlan(
  record: Stage08Memory,
  deployment: Deployment,
  earlier: DeployPlan | null,
  marks: SetupMarks,
) {
  const vercel = earlier ? earlier.vercel : await earlierVercelBuild(record, deployment)
  // A user who has changed the setup since then wants a new build, which knows of the change.
  const isKept = vercel?.isKept && (!earlier || earlier.marks?.build === marks.build)
  const name =
    vercel?.project ||
    record.setup?.vercel?.project ||
    (await earlierVercelProject(record, deployment)) ||
    slugOf(record.project)
  return {
    image: `vercel:${name}`,
    platform: 'vercel',
    host: 'Vercel',
    ...(vercel && { vercel: { ...vercel, isKept } }),
  }
}

/**
 * For a rollback: Vercel still has the deployment that passed, and it is used again. A new build takes time, and might come out
 * differently. Undefined: there is none, or the setup names another team or project by now.
 */
async function earlierVercelBuild(
  { project, setup, deployments }: Stage08Memory,
  { rollbackTargetDeploymentId }: Deployment,
): Promise<VercelPlan | undefined> {
  const target = deployments.find(({ id }) => id === rollbackTargetDeploymentId)
  const deployed = target && (await whatWasDeployed(project.id, target))
  const vercel = deployed?.plan?.vercel
  const { team, project: name } = setup?.vercel ?? {}
  if (!vercel?.deploymentId) return undefined
  const hasMoved = Boolean((team && team !== vercel.teamId) || (name && name !== vercel.project))
  return hasMoved ? undefined : { ...vercel, alias: null, isKept: true }
}

/** The Vercel project of an earlier deployment. It has the variables and domains, also when the repository was renamed since. */
async function earlierVercelProject({ project, deployments }: Stage08Memory, { id }: Deployment) {
  const earlier = deployments.find(each => each.id !== id && each.route === 'vercel')
  const { plan } = earlier ? await whatWasDeployed(project.id, earlier) : {}
  return plan?.vercel?.project ?? vercelProjectIn(plan?.image)
}

/** Names the workflow as far as it is known. The first step finds out its id, unless an earlier try has done so. */
function githubActionsPlan({ setup, facts }: Stage08Memory, earlier: DeployPlan | null) {
  const earlierActions = earlier?.githubActions
  const workflow =
    setup?.githubActions?.workflow || earlierActions?.workflow || facts.githubActions?.suggested || 'workflow'
  const githubActions = {
    workflowId: null,
    runId: null,
    runUrl: null,
    url: null,
    ...earlierActions,
    workflow,
  }
  return {
    image: `github-actions:${workflow}`,
    platform: 'github-actions',
    host: 'GitHub Actions',
    githubActions,
  }
}

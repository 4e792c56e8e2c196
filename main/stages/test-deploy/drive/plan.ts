// What a deployment is going to do, before its first step. What the steps of an earlier try have learned is kept.

import type { SshHost } from '../../../../common/connections'
import type { DeploySetup } from '../../../../common/deploy-setup'
import { rememberHostPlatform } from '../../../agents'
import { hostLabel, ssh } from '../../../connectors'
import type { Env } from '../../../core/platform'
import type { Deployment } from '../../../deploy/records'
import { containerName, imageName, slugOf, stackName, vercelProjectIn } from '../../../deploy/steps/names'
import type { ComposePlan, DeployPlan, VercelPlan } from '../../../deploy/steps/records'
import type { Stage08Memory } from '../memory'
import { whatWasDeployed } from '../record/deployed'
import { planOf } from '../record/fold'
import { setupMarks } from '../record/marks'
import { versionOf } from '../record/versions'
import type { DeploymentIndexEntry } from '../records'

export interface Chosen {
  deployment: Deployment
  /** Null on a way back to a version of which no commit is known. */
  sha: string | null
  /** What is known of the version that a way back leads to. */
  target?: DeploymentIndexEntry
}

/** A hosting service needs none. */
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

export async function makePlan(record: Stage08Memory, chosen: Chosen, place: Place): Promise<DeployPlan> {
  const { project, setup } = record
  const { deployment, sha } = chosen
  const { id: deploymentId, route } = deployment
  const newest = planOf(record)
  const earlier = newest?.deploymentId === deploymentId && newest.route === route ? newest : null
  const version = sha?.slice(0, 7) ?? chosen.target?.version ?? versionOf(record, deployment)
  const marks = setupMarks(setup ?? NO_SETUP, route)
  const common = {
    // What the steps have found out and changed.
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
    const vercel = earlier ? earlier.vercel : await builtBefore(record, deployment)
    // A user who has changed the setup since wants a build that knows of it.
    const isKept = vercel?.isKept && (!earlier || earlier.marks?.build === marks.build)
    const name =
      vercel?.project ||
      setup?.vercel?.project ||
      (await projectBefore(record, deployment)) ||
      slugOf(project)
    return {
      ...common,
      ...NOWHERE,
      image: `vercel:${name}`,
      platform: 'vercel',
      host: 'Vercel',
      ...(vercel && { vercel: { ...vercel, isKept } }),
    }
  }
  if (route === 'github_actions') return { ...common, ...NOWHERE, ...byWorkflow(record, earlier) }

  const compose = composeOf(record, chosen, earlier)
  const isSame = earlier?.compose?.file === compose?.file && earlier?.compose?.service === compose?.service
  const isBuilt = deployment.steps.some(({ key, status }) => key === 'build_image' && status === 'succeeded')
  const probed = record.host && !(earlier && isBuilt) ? await probe(record.host, place) : null
  return {
    ...common,
    image: earlier && isSame ? earlier.image : `${imageName(project)}:${version}`,
    platform: probed?.platform ?? earlier?.platform ?? 'linux/amd64',
    container: earlier?.container ?? containerName(project, 'test', version),
    containerPort: setup?.containerPort ?? 0,
    forwardHost: setup?.forwardHost || record.host?.host || '',
    host: earlier?.host ?? probed?.label ?? (record.host ? hostLabel(record.host) : ''),
    https: earlier?.https ?? Boolean(setup?.proxied),
    dockerfile: setup?.dockerfile || 'Dockerfile',
    compose,
  }
}

/** A version that is brought back is made of what it was made of then. */
function composeOf(
  { project, setup }: Stage08Memory,
  { target }: Chosen,
  earlier: DeployPlan | null,
): ComposePlan | null {
  const chosen = target?.compose === undefined ? setup?.compose : target.compose
  if (!chosen) return null
  const { file, service } = chosen
  const known = earlier?.compose
  const isSame = known?.file === file && known.service === service
  return {
    file,
    service,
    project: stackName(project, 'test'),
    ...(isSame ? { images: known.images, stack: known.stack } : { images: [], stack: [] }),
  }
}

/** What the host is, as far as it tells: the steps will say what is wrong with it. */
async function probe(host: SshHost, { env, signal }: Place) {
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

/** What a hosting service has no need of. */
const NOWHERE = {
  container: '',
  containerPort: 0,
  forwardHost: '',
  https: true,
  dockerfile: '',
  compose: null,
}

/** On a way back: the very deployment that has passed. A new build might come out differently, and takes its time. */
async function builtBefore(
  { project, setup, deployments }: Stage08Memory,
  { rollbackTargetDeploymentId }: Deployment,
): Promise<VercelPlan | undefined> {
  const target = deployments.find(({ id }) => id === rollbackTargetDeploymentId)
  const deployed = target && (await whatWasDeployed(project.id, target))
  const vercel = deployed?.plan?.vercel
  const { team, project: name } = setup?.vercel ?? {}
  const isElsewhere = (team && team !== vercel?.teamId) || (name && name !== vercel?.project)
  return vercel?.deploymentId && !isElsewhere ? { ...vercel, alias: null, isKept: true } : undefined
}

/** The earlier project has the variables and domains, also when the repository is called otherwise by now. */
async function projectBefore({ project, deployments }: Stage08Memory, { id }: Deployment) {
  const before = deployments.find(each => each.id !== id && each.route === 'vercel')
  const { plan } = before ? await whatWasDeployed(project.id, before) : {}
  return plan?.vercel?.project ?? vercelProjectIn(plan?.image)
}

/** The first step finds out which one it is, unless it has done so already. */
function byWorkflow({ setup, facts }: Stage08Memory, earlier: DeployPlan | null) {
  const known = earlier?.githubActions
  const workflow =
    setup?.githubActions?.workflow || known?.workflow || facts.githubActions?.suggested || 'workflow'
  const githubActions = {
    workflowId: null,
    runId: null,
    runUrl: null,
    url: null,
    ...known,
    workflow,
  }
  return {
    image: `github-actions:${workflow}`,
    platform: 'github-actions',
    host: 'GitHub Actions',
    githubActions,
  }
}

// Plans a release before its first step. The plan stands in an entry, together with the setup that the release is published with.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { hostLabel } from '../../../connectors'
import type { Deployment } from '../../../deploy/records'
import { containerName } from '../../../deploy/steps/names'
import type { DeployPlan } from '../../../deploy/steps/records'
import { stageRoute } from '../../common/deploying/deployments'
import { releasedPart } from '../../common/deploying/setup/fields'
import type { Stage10Memory } from '../memory'
import { addressNow } from '../record/live'
import { vercelProject } from '../record/releasable'
import { liveRelease, nameByNotes } from '../record/versions'
import type { ReleaseEntry } from '../records'
import { appliedOf } from '../setup/fingerprint'
import { setupForSteps } from '../setup/for-steps'

/** The version to release. */
interface Version {
  version: string
  image: string
  /** Its commit. Null: nobody knows it. */
  sha: string | null
}

const NOTHING_DONE = {
  previous: null,
  proxyId: null,
  hostPort: null,
  changes: [],
  compose: null,
  dockerfile: '',
} satisfies Partial<DeployPlan>

/** The entry for a new release of a version, with the setup of today. With `redeploy`, it is the live version once more. */
export function newEntry(
  record: Stage10Memory,
  { id: deploymentId, route }: Pick<Deployment, 'id' | 'route'>,
  { version, image, sha }: Version,
  { redeploy = false } = {},
): ReleaseEntry {
  const { project, config, testSetup, host } = record
  if (!config) throw new Error('Set up the production address first.')
  const common = { ...NOTHING_DONE, deploymentId, route, sha, version, image, hostname: config.hostname }
  const withoutHost = { container: '', containerPort: 0, forwardHost: '', https: true }
  const plans: Record<typeof route, () => DeployPlan> = {
    docker: () => ({
      ...common,
      platform: '',
      container: containerName(project, 'production', version),
      containerPort: config.containerPort,
      https: config.proxied,
      forwardHost: testSetup?.forwardHost || host?.host || '',
      host: host ? hostLabel(host) : '',
    }),
    vercel: () => {
      const name = vercelProject(record, image)
      return { ...common, ...withoutHost, image: `vercel:${name}`, platform: 'vercel', host: 'Vercel' }
    },
    github_actions: () => {
      const workflow = testSetup?.githubActions?.workflow ?? 'workflow'
      const githubActions = { workflow, workflowId: null, runId: null, runUrl: null, url: null }
      return {
        ...common,
        ...withoutHost,
        image: `github-actions:${workflow}`,
        platform: 'github-actions',
        host: 'GitHub Actions',
        githubActions,
      }
    },
  }

  // The repository's own workflow sets the variables itself. With Docker, no port is published yet (null): the step that starts
  // the container notes which one it is.
  const applied = route === 'github_actions' ? null : appliedOf(setupForSteps(record), null)
  // The number that the release notes give the version, as "v1.5.0".
  const called = redeploy ? liveRelease(record)?.entry?.called : nameByNotes(record, version)
  return { plan: plans[route](), config, applied, redeploy, called: called ?? null }
}

/** The entry for another attempt at a release that has failed. It goes on with the same plan, but uses the setup of today. */
export function retryEntry(
  record: Stage10Memory,
  { plan, applied, redeploy, called }: ReleaseEntry,
): ReleaseEntry {
  const { config, testSetup, host } = record
  if (!config) throw new Error('Set up the production address first.')
  const isDocker = plan.route === 'docker'
  const dockerPlace = isDocker && {
    containerPort: config.containerPort,
    forwardHost: testSetup?.forwardHost || host?.host || '',
    host: host ? hostLabel(host) : '',
  }
  return { plan: { ...plan, ...dockerPlace, hostname: config.hostname }, config, applied, redeploy, called }
}

type Place = Pick<ReleaseEntry['config'], (typeof PLACE_FIELDS)[number]>
const PLACE_FIELDS = ['hostname', 'dnsTarget', 'dnsTargetFrom', 'defaultDnsTarget', 'proxied'] as const

/** Where visitors see the live version: production may have moved since earlier releases. Null: nobody can tell. */
export function livePlace(record: Stage10Memory): Place | null {
  const live = liveRelease(record)
  const isAtConfigured =
    record.config?.hostname === addressNow(record) && live?.deployment.route === stageRoute(record)
  return isAtConfigured ? record.config : (live?.entry?.config ?? null)
}

/** The entry for a rollback: the version of an earlier release, started just as it was, but at the address that production has now. */
export function rollbackEntry(
  { plan, config, applied, called }: ReleaseEntry,
  deploymentId: string,
  place: Place | null,
): ReleaseEntry {
  const currentPlace = Object.fromEntries(
    PLACE_FIELDS.map(field => [field, (place ?? config)[field]]),
  ) as Place
  const { hostname } = currentPlace
  // What the earlier release has changed on its way isn't to be put back by this one.
  const notOfThisOne = { previous: null, changes: [], alone: undefined, migrations: undefined }
  return {
    plan: { ...structuredClone(plan), hostname, deploymentId, ...notOfThisOne },
    config: { ...config, ...currentPlace },
    applied,
    redeploy: false,
    called,
  }
}

/** The setup for the steps of a rollback. It needs no variables: those of the earlier release are still on its host. */
export const setupOf = ({ plan, config }: ReleaseEntry): DeploySetup => ({
  ...releasedPart(config),
  forwardHost: plan.forwardHost,
  dockerfile: null,
  compose: null,
  env: {},
})

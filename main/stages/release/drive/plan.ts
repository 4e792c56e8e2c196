// What a release is going to do, before its first step.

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
import { appliedBy } from '../setup/fingerprint'
import { setupForSteps } from '../setup/for-steps'

/** A version, as the test environment has shown it or as production has it. */
interface Version {
  version: string
  image: string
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

/** The entry for a new release of that version with the setup of today. */
export function newEntry(
  record: Stage10Memory,
  { id: deploymentId, route }: Pick<Deployment, 'id' | 'route'>,
  { version, image, sha }: Version,
  redeploy = false,
): ReleaseEntry {
  const { project, config, testSetup, host } = record
  if (!config) throw new Error('Set up the production address first.')
  const common = { ...NOTHING_DONE, deploymentId, route, sha, version, image, hostname: config.hostname }
  const nowhere = { container: '', containerPort: 0, forwardHost: '', https: true }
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
      return { ...common, ...nowhere, image: `vercel:${name}`, platform: 'vercel', host: 'Vercel' }
    },
    github_actions: () => {
      const workflow = testSetup?.githubActions?.workflow ?? 'workflow'
      const githubActions = { workflow, workflowId: null, runId: null, runUrl: null, url: null }
      return {
        ...common,
        ...nowhere,
        image: `github-actions:${workflow}`,
        platform: 'github-actions',
        host: 'GitHub Actions',
        githubActions,
      }
    },
  }
  // The repository's workflow has variables of its own.
  const applied = route === 'github_actions' ? null : appliedBy(setupForSteps(record), null)
  const called = redeploy ? liveRelease(record)?.entry?.called : nameByNotes(record, version)
  return { plan: plans[route](), config, applied, redeploy, called: called ?? null }
}

/** Goes on with what was begun, where and how the setup says now. */
export function entryAgain(
  record: Stage10Memory,
  { plan, applied, redeploy, called }: ReleaseEntry,
): ReleaseEntry {
  const { config, testSetup, host } = record
  if (!config) throw new Error('Set up the production address first.')
  const isDocker = plan.route === 'docker'
  const place = isDocker && {
    containerPort: config.containerPort,
    forwardHost: testSetup?.forwardHost || host?.host || '',
    host: host ? hostLabel(host) : '',
  }
  return { plan: { ...plan, ...place, hostname: config.hostname }, config, applied, redeploy, called }
}

type Place = Pick<ReleaseEntry['config'], (typeof PLACE)[number]>
const PLACE = ['hostname', 'dnsTarget', 'dnsTargetFrom', 'defaultDnsTarget', 'proxied'] as const

/** Where visitors see the live version. Production may have moved since an earlier one. Null: nobody can tell. */
export function placeNow(record: Stage10Memory): Place | null {
  const live = liveRelease(record)
  const isOwn =
    record.config?.hostname === addressNow(record) && live?.deployment.route === stageRoute(record)
  return isOwn ? record.config : (live?.entry?.config ?? null)
}

/** The version of an earlier release, just as it was, where production is now. */
export function entryBack(
  { plan, config, applied, called }: ReleaseEntry,
  deploymentId: string,
  place: Place | null,
): ReleaseEntry {
  const moved = Object.fromEntries(PLACE.map(field => [field, (place ?? config)[field]])) as Place
  const { hostname } = moved
  return {
    plan: { ...structuredClone(plan), hostname, deploymentId, previous: null, changes: [], alone: undefined },
    config: { ...config, ...moved },
    applied,
    redeploy: false,
    called,
  }
}

/** For the steps of a way back. The variables that it was started with are on its host. */
export const setupOf = ({ plan, config }: ReleaseEntry): DeploySetup => ({
  ...releasedPart(config),
  forwardHost: plan.forwardHost,
  dockerfile: null,
  compose: null,
  env: {},
})

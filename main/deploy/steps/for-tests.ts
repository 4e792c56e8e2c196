// What a step is given, for the tests of all steps.

import { randomUUID } from 'node:crypto'
import type { DeploySetup } from '../../../common/deploy-setup'
import { markOf } from '../../stages/common/deploying/setup/fields'
import type { DeployEnvironment, LineLevel } from '../records'
import { containerName, imageName } from './names'
import type { DeployPlan, StepContext } from './records'

/**
 * What is passed replaces whole fields: an `env` given here takes the place of the empty one and
 * isn't merged with it.
 */
export const testSetup = (over: Partial<DeploySetup> = {}): DeploySetup => ({
  hostname: 'shop.test.example.com',
  containerPort: 3000,
  proxied: false,
  smokePaths: ['/'],
  dockerfile: null,
  env: {},
  ...over,
})

type Given = Pick<StepContext, 'host' | 'checkout'> & {
  /**
   * The version comes from its first seven characters. With null, it is “unknown”, unless the plan
   * names one.
   */
  sha: string | null
  setup?: DeploySetup
  plan?: Partial<DeployPlan>
} & Partial<
    Pick<StepContext, 'project' | 'environment' | 'deployment' | 'tools' | 'liveVersion' | 'env' | 'signal'>
  >

export interface TestStep extends StepContext {
  /** "cmd docker ps" */
  lines: string[]
  /** As it would be after a crash. */
  saved: DeployPlan
}

/** Other test runs on this machine have other ports by it. */
const PROJECT = `p-${randomUUID()}`
/**
 * Counts the deployments made here, and gives each its id and a time one minute after the one
 * before: “dep_1” at 00:01, “dep_2” at 00:02. A deployment that the test passes itself isn't
 * counted.
 */
let count = 0

/** A step of a deployment that was created after all those before. */
export function testStep({ sha, setup = testSetup(), plan: over, ...given }: Given): TestStep {
  const project = given.project ?? {
    id: PROJECT,
    name: 'Shop',
    stages: [],
    facts: {
      repository: 'shop',
      repositoryUrl: 'https://github.com/acme/shop',
      branch: 'main',
      commit: null,
      startDate: '',
      buildPlanPhase: null,
      owner: null,
    },
  }
  const environment: DeployEnvironment = given.environment ?? 'test'
  const deployment = given.deployment ?? {
    id: `dep_${++count}`,
    route: 'docker',
    createdAt: new Date(Date.UTC(2026, 0, 1, 0, count)).toISOString(),
  }
  // A version from the plan goes first, and is used for the names of the image and the container
  // too, so that the three agree.
  const version = over?.version ?? sha?.slice(0, 7) ?? 'unknown'
  // The test's own fields come last and win, but nothing is derived from them again except the
  // version: another `hostname` here leaves the setup as it is.
  const plan: DeployPlan = {
    deploymentId: deployment.id,
    route: deployment.route,
    sha,
    version,
    image: `${imageName(project)}:${version}`,
    platform: process.arch === 'arm64' ? 'linux/arm64' : 'linux/amd64',
    container: containerName(project, environment, version),
    hostname: setup.hostname,
    containerPort: setup.containerPort ?? 0,
    hostPort: null,
    forwardHost: '127.0.0.1',
    host: 'testhost',
    https: false,
    dockerfile: 'Dockerfile',
    compose: null,
    previous: null,
    proxyId: null,
    changes: [],
    ...over,
  }
  const lines: string[] = []
  // Keeps a deep copy. What a step changes in its plan afterwards is missing from `saved` until it
  // saves again, just as a crash would lose it.
  const save = async () => {
    step.saved = structuredClone(plan)
  }
  const step: TestStep = {
    project,
    environment,
    deployment,
    plan,
    setup,
    setupMark: markOf(setup, 'container'),
    liveVersion: null,
    tools: ['cloudflare', 'playwright'],
    env: process.env,
    signal: new AbortController().signal,
    ...given,
    add: (text: string, level: LineLevel = 'info') => void lines.push(`${level} ${text}`),
    activity: () => {},
    savePlan: save,
    // The change is noted and saved before the step makes it, so that `saved` names it even if the
    // step breaks off in the middle.
    before(change) {
      plan.changes.push(change)
      return save()
    },
    lines,
    saved: structuredClone(plan),
  }
  return step
}

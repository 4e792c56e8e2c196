// For the tests of the test deployment: what the stage remembers of a project with some deployments.

import type { SshHost } from '../../../common/connections'
import { ROUTE_STEPS } from '../../../common/deployments'
import type { Deployment, DeployStep, DeployStepKey } from '../../deploy/records'
import { testSetup } from '../../deploy/steps/for-tests'
import type { DeployPlan } from '../../deploy/steps/records'
import type { Run, Stage, StageStatus } from '../../session/records'
import type { Stage08Memory } from './memory'
import { blank } from './record/load'
import type { LoggedEvent, Stage08Event } from './records'

export const HOST: SshHost = {
  host: '10.0.0.5',
  port: 22,
  user: 'ana',
  auth: 'agent',
  keyPath: null,
  passphrase: null,
}

/**
 * The cast hides that only these fields exist. Code under test that reads another field of a stage
 * gets undefined, whatever the type promises.
 */
const stage = (number: number, name: string, status: StageStatus, tools: string[]) =>
  ({ number, name, status, tools, gate: { approvedAt: null }, gateMode: 'approval' }) as unknown as Stage

/**
 * The id is the same at each call, so a test with several runs has to give them ids of its own.
 */
export const testRun = (more: Partial<Run> = {}): Run =>
  ({
    id: 'run_1',
    number: 1,
    stageNumber: 8,
    status: 'needs_review',
    drive: null,
    error: null,
    ...more,
  }) as Run

type Given = Partial<Omit<Deployment, 'steps'>> & {
  /** The step at which it stands: all before have succeeded. */
  at?: DeployStepKey
  /**
   * The status, error and likely causes belong to the step named by `at`. Without `at` they have
   * no effect.
   */
  status?: DeployStep['status']
  error?: string
  likelyCauses?: string[]
}

/**
 * Shared by all tests that import this module, and never reset. A deployment without an id counts
 * twice, once for the id and once for the time: the first is `dep_1` at 12:02, the second `dep_3`
 * at 12:04. Tests should therefore compare with `id` and not with a number they expect.
 */
let count = 0

/** Created after all those before. It has passed unless `at` says otherwise. */
export function deployment({
  at,
  status = 'failed',
  error,
  likelyCauses = [],
  ...given
}: Given = {}): Deployment {
  const { id = `dep_${++count}`, route = 'docker' } = given
  const time = new Date(Date.UTC(2026, 0, 1, 12, ++count)).toISOString()
  const keys = ROUTE_STEPS[route]
  // Without `at`, the place lies behind the last step, so all of them have succeeded. `at` must be
  // a step of the route: otherwise the place is -1, and no step gets the given status.
  const place = at ? keys.indexOf(at) : keys.length
  const steps = keys.map((key, index): DeployStep => {
    // With `at` as the third step and the status `failed`, the first two have succeeded and those
    // behind are skipped. With `running`, those behind are still pending.
    const done = index < place ? 'succeeded' : status === 'failed' ? 'skipped' : 'pending'
    return {
      key,
      status: index === place ? status : done,
      startedAt: index > place ? null : time,
      finishedAt: index < place ? time : null,
      error: index === place ? (error ?? null) : null,
      likelyCauses: index === place ? likelyCauses : [],
    }
  })
  const result = at ? (status === 'failed' ? 'failed' : 'in_progress') : 'succeeded'
  // What the caller gives comes last and wins, but nothing is derived from it again: a given
  // `result` changes neither the steps nor `finishedAt`.
  return {
    id,
    route,
    environment: 'test',
    imageTag: id.replace('dep_', 'v'),
    commit: null,
    source: null,
    steps,
    result,
    runIds: [],
    rollbackTargetDeploymentId: null,
    triggeredBy: null,
    options: null,
    createdAt: time,
    finishedAt: result === 'in_progress' ? null : time,
    ...given,
  }
}

/** Testing is approved, and the environment is set up. */
export function memory({
  status = 'needs_review',
  testing = 'done',
  tools = [],
  ...more
}: Partial<Stage08Memory> & {
  /**
   * `status` is that of this stage, `testing` that of the stage before it.
   */
  status?: StageStatus
  testing?: StageStatus
  tools?: string[]
} = {}): Stage08Memory {
  const repository = { repository: 'shop', repositoryUrl: 'https://github.com/acme/shop', branch: 'main' }
  // Later entries win: `blank()` fills in what isn't named here, and `more` replaces whole fields
  // without merging, so a given `project` needs its own `facts` and `stages`.
  return {
    ...blank(),
    project: { id: 'p', name: 'Shop', facts: repository, stages: [{ number: 8 }, { number: 9 }] },
    working: null,
    sideWork: new Map(),
    runs: [testRun()],
    error: null,
    stage: stage(8, 'Deploy to test', status, tools),
    upstream: stage(7, 'Testing', testing, []),
    setup: testSetup(),
    host: HOST,
    checkout: null,
    ...more,
  } as unknown as Stage08Memory
}

/**
 * Only the id and the route come from the deployment. The version stays `v1` even for a deployment
 * tagged `v3`, unless `more` says otherwise.
 */
export const planFor = ({ id, route }: Deployment, more: Partial<DeployPlan> = {}): DeployPlan => ({
  deploymentId: id,
  route,
  sha: null,
  version: 'v1',
  image: 'acme/shop:v1',
  platform: 'linux/amd64',
  container: 'plovin-shop-test-v1',
  hostname: 'shop.test.example.com',
  containerPort: 3000,
  hostPort: null,
  forwardHost: '10.0.0.5',
  host: 'testhost',
  https: true,
  dockerfile: 'Dockerfile',
  compose: null,
  previous: null,
  proxyId: null,
  changes: [],
  ...more,
})

/** The events as the log has them, each a second after the one before. */
export const logged = (...events: Stage08Event[]): LoggedEvent[] =>
  events.map((event, at) => ({ ...event, ts: `2026-01-01T12:00:${String(at).padStart(2, '0')}.000000Z` }))

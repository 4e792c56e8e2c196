// For the tests of the release: what the stage remembers of a project with some releases.

import type { Deployment, PreflightChecklist } from '../../deploy/records'
import { testSetup } from '../../deploy/steps/for-tests'
import type { Run, Stage, StageKind, StageStatus } from '../../session/records'
import { deployment as anyDeployment, HOST, planFor } from '../test-deploy/for-tests'
import type { Stage10Memory } from './memory'
import { blank, placeConfig } from './record/load'
import type { LoggedEvent, ProductionConfig, ProductionSetup, ReleaseEntry, Stage10Event } from './records'

/**
 * Shared by the setup, the config and the plans below, so that they agree on where production is.
 */
export const ADDRESS = 'shop.example.com'

/**
 * Apart from the hostname it sets nothing of its own: null and the empty lists leave the rest to
 * be completed from the test environment's setup. `more` replaces whole fields, so a given `env`
 * isn't merged.
 */
export const testProduction = (more: Partial<ProductionSetup> = {}): ProductionSetup => ({
  hostname: ADDRESS,
  dnsTarget: null,
  proxied: false,
  smokePaths: [],
  migrationCommand: null,
  extraHosts: [],
  ports: [],
  containerPort: null,
  env: {},
  ...more,
})

/**
 * A completed setup, as a release has used it: where `testProduction` leaves gaps, this has
 * values, such as the port 3000 and the path "/". Each entry of `entryFor` refers to this same
 * object, so a test must not change it in place.
 */
const CONFIG: ProductionConfig = {
  hostname: ADDRESS,
  dnsTarget: 'proxy.example.com',
  dnsTargetFrom: 'proxy',
  proxied: false,
  defaultDnsTarget: 'proxy.example.com',
  smokePaths: ['/'],
  migrationCommand: null,
  extraHosts: [],
  containerPort: 3000,
  ports: [],
  autoHostPorts: [24_000, 24_001],
}

/** A deployment to production: "v1", "v2" and so on by its id. Each is newer than all before. */
export const release = (version: string, more: Parameters<typeof anyDeployment>[0] = {}): Deployment =>
  anyDeployment({ id: `dep_${version}`, environment: 'production', imageTag: version, ...more })

/**
 * The names in the plan follow from the image tag: "v1" gives the image "acme/shop:v1" and the
 * container "plovin-shop-production-v1". `more` is spread last and changes the plan alone. With
 * `called` null, the release has no number from its notes yet.
 */
export const entryFor = (deployment: Deployment, more: Partial<ReleaseEntry['plan']> = {}): ReleaseEntry => {
  const version = deployment.imageTag ?? ''
  const names = { version, image: `acme/shop:${version}`, container: `plovin-shop-production-${version}` }
  return {
    plan: planFor(deployment, { ...names, hostname: ADDRESS, ...more }),
    config: CONFIG,
    applied: null,
    redeploy: false,
    called: null,
  }
}

/**
 * `as const` keeps the keys as literal types, which the items of the checklist are made from.
 */
const KEYS = [
  'image_signed_scanned',
  'validation_approved',
  'migrations_reviewed',
  'rollback_target_kept',
  'cloudflare_token_valid',
  'dns_tunnel_ready',
] as const

/**
 * Every check has passed, so a test that wants one to fail has to hand in its own `checklist`.
 */
export const CHECKLIST: PreflightChecklist = {
  items: KEYS.map(key => ({ key, label: key, passed: true, detail: 'Fine.' })),
}

/**
 * Has only some of a stage's fields, hence the cast. The gate is approved whatever the status
 * says.
 */
const stage = (number: number, kind: StageKind, status: StageStatus, tools: string[]) =>
  ({
    number,
    kind,
    name: kind,
    status,
    tools,
    artifactName: '',
    gateMode: 'approval',
    gate: { approvedAt: '2026-01-01T09:12:00.000Z' },
  }) as unknown as Stage

/** The validation is approved, production is set up, and a version waits. `deployments`: the newest first. */
export function memory({
  status = 'not_started',
  validation = 'done',
  tools = [],
  deployments = [],
  ...more
}: Partial<Stage10Memory> & {
  /**
   * These three aren't fields of the record itself: `status` and `tools` go into stage 10,
   * `validation` into stage 9.
   */
  status?: StageStatus
  validation?: StageStatus
  tools?: string[]
} = {}): Stage10Memory {
  const repository = { repository: 'shop', repositoryUrl: 'https://github.com/acme/shop', branch: 'main' }
  // `deployments` is taken out of `more` because the entries are made from it, one for each id.
  // The waiting version is "v9", so releases named "v1" or "v2" differ from it.
  const record = {
    ...blank(),
    project: { id: 'p', name: 'Shop', facts: repository, stages: [stage(8, 'deploy_test', 'done', [])] },
    workspaceId: null,
    working: null,
    sideWork: new Map(),
    runs: [] as Run[],
    error: null,
    checkout: null,
    stage: stage(10, 'deploy_production', status, tools),
    upstream: stage(9, 'validation', validation, []),
    setup: testProduction(),
    testSetup: testSetup(),
    host: HOST,
    proxyHost: 'proxy.example.com',
    checklist: CHECKLIST,
    deployments,
    image: { name: 'acme/shop:v9', version: 'v9', commit: null, deploymentId: 'dep_t' },
    entries: Object.fromEntries(deployments.map(each => [each.id, entryFor(each)])),
  } as unknown as Stage10Memory
  // Runs before `more` is laid over the record, so it works with the default setups. A test that
  // hands in another `setup` has to hand in the matching `config` too, or place it again.
  // Likewise, `entries` in `more` replace all those made above.
  placeConfig(record)
  return Object.assign(record, more)
}

/** One after the other. */
export const logged = (...events: Stage10Event[]): LoggedEvent[] =>
  events.map((event, at) => ({ ...event, ts: `2026-01-01T12:00:${String(at).padStart(2, '0')}.000000Z` }))

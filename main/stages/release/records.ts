// What the release to production knows and tells: its setup, what each release has made, and what its screen is shown.

import type { HostPort } from '../../../common/deploy-setup'
import type { StageView, Work } from '../../core/bridge/stage-view'
import type {
  DeployRoute,
  DeployStep,
  DeployStepKey,
  EnvironmentRecord,
  PreflightKey,
  ReleaseNotes,
  ReleaseOptions,
  Tested,
} from '../../deploy/records'
import type { DeployPlan } from '../../deploy/steps/records'
import type { Undone } from '../../deploy/way-back/records'
import type { Run, StageKind, StageStatus } from '../../session/records'
import type { ReleasedSetup } from '../common/deploying/setup/fields'
import type { DeployStepView } from '../test-deploy/records'

// ── The setup ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Production's own setup. It holds secrets, so it is kept in a sealed file on this computer. */
export interface ProductionSetup {
  hostname: string
  /** Where the DNS record of the hostname points. Null: to the `defaultDnsTarget` of `ProductionConfig`. */
  dnsTarget: string | null
  /** Visitors come through Cloudflare's own proxy. */
  proxied: boolean
  /** Paths that have to answer before a release counts as up, as "/health". */
  smokePaths: string[]
  migrationCommand: string | null
  extraHosts: string[]
  /** Ports that the container publishes on its host. The first is the application's own. Empty: one is chosen automatically. */
  ports: HostPort[]
  containerPort: number | null
  /** Production's own variables. They are added to the test environment's, and win where both have the same. */
  env: Record<string, string>
  /** Secret values that were replaced since. A container that still runs with them may print them, so they are masked as well. */
  former?: readonly string[]
}

/** What the setup's dialog sends. A field that is left out keeps its value. */
export interface ProductionSetupInput {
  hostname: string
  dnsTarget?: string | null
  proxied?: boolean
  smokePaths?: string | readonly string[]
  migrationCommand?: string | null
  extraHosts?: string | readonly string[] | null
  ports?: string | readonly { container: number | string; host: number | string }[] | null
  /** Lines "NAME=value". Variables that aren't among them keep their stored values. */
  env?: string
  /** Names of stored variables to delete. */
  envRemove?: readonly string[]
}

/** The setup of production, completed with the test environment's, for the stage's route. It holds no values of variables. */
export interface ProductionConfig extends ReleasedSetup {
  dnsTarget: string
  /** Where `dnsTarget` comes from. */
  dnsTargetFrom: 'setup' | 'test' | 'proxy' | 'host' | 'route'
  /** Where the DNS record points when the setup doesn't say it. */
  defaultDnsTarget: string | null
  migrationCommand: string | null
  extraHosts: readonly string[]
  containerPort: number
  ports: readonly HostPort[]
  /** The two ports of the host that releases take in turns when `ports` is empty. */
  autoHostPorts: [number, number]
}

// ── What goes out, and what has gone out ─────────────────────────────────────────────────────────────────────────

/** The version that has passed the test environment. */
export interface ReleaseImage extends Tested {
  /** "acme/shop:1a2b3c4"; "vercel:shop" or "github-actions:deploy.yml" where no image was built. */
  name: string
  version: string
  commit: string | null
  /** The deployment to the test environment in which it has passed. */
  deploymentId: string
  /** As in the record of that deployment */
  features?: string[]
}

/** What a release was started with. A later release compares it with its own, so fingerprints are enough, and no value is kept. */
export interface Applied {
  /** A fingerprint of the variables and their values. */
  env: string
  /** The variables' names. */
  names: string[]
  /** As in the entry's config, which tells whether they have changed since. */
  extraHosts: string[]
  /** The published ports, as "3000:24000". Null: none is published. */
  mapping: string | null
}

/**
 * All that it takes to put a release back, or to come back to it. It stands in the run's log, so that any computer of the
 * team can do either, and in a file, for when the log can't be read.
 */
export interface ReleaseEntry {
  plan: DeployPlan
  /** The setup that it was published with. A rollback uses it, whatever the setup is today, and on computers that have none. */
  config: ProductionConfig
  /** Null: the route has no variables that this application would set. */
  applied: Applied | null
  /** It brought the live version once more, with another setup. */
  redeploy: boolean
  /** The number that its release notes give it, as "v1.5.0". Null: they give none. */
  called: string | null
}

export type ReleaseMode = 'deploy' | 'redeploy' | 'retry' | 'rollback'

/** A change that must be put back and couldn't be yet. The application goes on trying. */
export interface Leftover {
  /** "shop.example.com still leads to v3." */
  text: string
  /** What to do without the application: "Start its container on 10.20.0.20:" */
  byHand: string
  /** The shell command that does it, for people to copy. Null: it is done on a web page. */
  command: string | null
}

export interface ReleaseSchedule {
  id: string
  projectId: string
  /** When the release begins. */
  at: string
  /** Only this version goes out. When another one has passed the test since, it has to be scheduled anew. */
  version: string
  options: ReleaseOptions
  createdAt: string
  /** Id of the user who has scheduled it. While somebody else is signed in, it waits. */
  by: string | null
  workspaceId: string | null
}

/** How the scenarios of the validation stage went when they were walked again on production. */
export interface PostValidation {
  status: 'skipped' | 'running' | 'passed' | 'failed'
  passed: number
  total: number
  /** Which ones failed, or why they weren't walked. */
  note: string | null
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type Stage10Event =
  | {
      type: 'deploy'
      deploymentId: string
      mode: ReleaseMode
      version: string
      image: string
      options: ReleaseOptions | null
    }
  /** Written whenever the entry has grown, and always before the change that it tells of is made. */
  | { type: 'release'; deploymentId: string; entry: ReleaseEntry }
  | {
      type: 'step'
      deploymentId: string
      key: DeployStepKey
      status: DeployStep['status']
      detail: string | null
      /** Nobody has seen the step's end: it was stopped, or the connection was lost. */
      isCut?: boolean
    }
  | { type: 'canceled'; deploymentId: string }
  /**
   * This computer works on a rollback, or (`over`) not any more. A rollback has no run of its own that could be claimed. Of two
   * computers, the one that began last has it.
   */
  | { type: 'sign'; deploymentId: string; device: string; since: string; over: boolean }
  /** What a failed release has put back, and what it couldn't. */
  | { type: 'undone'; deploymentId: string; undone: Undone[] }
  | { type: 'schedule'; id: string; at: string; version: string; options: ReleaseOptions }
  /** `at` is the time at which the release would have begun. */
  | { type: 'schedule-canceled'; id: string; at: string }
  /** A question of the checklist was confirmed. `of` is its digest: the text itself might be changed when secrets are masked. */
  | { type: 'agreed'; of: string }
  | { type: 'stopped-previous'; deploymentId: string; container: string }
  | { type: 'post-validation'; deploymentId: string; passed: number; total: number; failed: string[] }

export type LoggedEvent = Stage10Event & { ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage10Phase =
  'locked' | 'running' | 'interrupted' | 'failed' | 'live' | 'setup' | 'scheduled' | 'blocked' | 'ready'

export interface Stage10Working extends Work {
  step: DeployStepKey | null
  /** "undo": what a release has left unfinished is put back. */
  kind: 'deploy' | 'redeploy' | 'rollback' | 'undo'
}

/**
 * Checks that the pipeline service doesn't know, since only this computer can make them. They are shown only when they
 * find something.
 */
export type OwnCheckKey =
  'address_free' | 'stored_data' | 'served_throughout' | 'as_tested' | 'other_services' | 'untested_code'
export type CheckKey = PreflightKey | OwnCheckKey

export interface LocalCheck {
  passed: boolean
  detail: string
  /** What to do about it, as a sentence. Once somebody has confirmed that it is meant so, it isn't shown any more. */
  advice?: string
  /** The tool on whose page it can be mended. */
  toolId: string | null
  /**
   * Set when people can confirm that it is meant so. It stands for exactly what they were told, as "taken shop.example.com 10.0.0.9:80":
   * once something else is found, they are asked again.
   */
  asks?: string
}

export interface PreflightRow {
  key: CheckKey
  label: string
  /** Null: nobody has looked yet. */
  passed: boolean | null
  detail: string | null
  toolId: string | null
  /** The stage in which it can be mended. */
  stageNumber: number | null
  /** Who has checked it: the pipeline service, or this application. */
  source: 'api' | 'plovin'
  /** What somebody has to confirm before the release. The click sends it back. Null: there is nothing to confirm. */
  asks: string | null
}

export type ReleaseStepView = Omit<DeployStepView, 'startedAt' | 'lines'>

export interface ReleaseView {
  deploymentId: string
  version: string
  /** The number that its release notes give it, as "v1.5.0". Null: they give none. */
  called: string | null
  image: string | null
  result: 'in_progress' | 'succeeded' | 'failed' | 'rolled_back'
  /** The version that a rollback has brought back. Null: it was no rollback. */
  rollbackOf: string | null
  /** Who has begun it. */
  by: string | null
  createdAt: string
  finishedAt: string | null
}

export interface Stage10View extends StageView {
  working: Stage10Working | null
  projectName: string
  route: DeployRoute
  upstream: {
    number: number
    name: string
    status: StageStatus
    kind: StageKind
    artifactName: string | null
  } | null
  /** The newest first. */
  runs: Run[]
  nextRunNumber: number
  phase: Stage10Phase
  image: ReleaseImage | null
  testUrl: string | null
  preflight: PreflightRow[]
  preflightPassed: boolean
  /** Why the live version has to stop before the next one starts on the same host. Null: both run until the switch. */
  stopsFirst: 'ports' | 'data' | null
  /** The checks are being made again: until then, `preflight` shows the last results. */
  checking: boolean
  steps: ReleaseStepView[]
  /** The newest release. */
  deployment: ReleaseView | null
  production: {
    hostname: string | null
    url: string | null
    /** The version that the address leads to, as the proxy says. While it can't be asked, the records count. */
    live: { version: string; called: string | null; at: string | null; by: string | null } | null
    /** What "Roll back" brings back. The click sends the deployment's id back. Null: there is nothing to go back to. */
    previous: {
      version: string
      deploymentId: string
      /** The host keeps the version until then. */
      until: string
      /** Where visitors will see it. The setup may already name another address for the next release. */
      hostname: string | null
    } | null
    /** Why there is no way back, although the version before was live only lately. */
    noWayBack: string | null
    health: EnvironmentRecord['health']
    host: string | null
  }
  releases: ReleaseView[]
  lastRollback: { version: string; by: string | null; at: string } | null
  config: ProductionConfig | null
  /** Why the setup can't be read. Null: it was read, or there is none. */
  configProblem: string | null
  /**
   * Names of the variables that production has of its own, and of those that it takes from the test environment. `changes` says what was
   * adapted in the latter, as "APP_URL: the test address (shop-test.example.com) → shop.example.com." Null: there is no setup, or a
   * workflow on GitHub sets the variables.
   */
  variables: { own: string[]; inherited: string[]; changes: string[] } | null
  /** How the setup of the next release differs from the live one. Null: nobody can tell. */
  differences: {
    /** One line for each change, as "DATABASE_URL added". Null: nothing is live, or nobody knows what it was started with. */
    changed: string[] | null
    /** Names of variables that lead to a data store of the test environment. */
    testStores: string[]
  } | null
  /** The live version, when it can go out once more with the present setup. The click sends the deployment's id back. */
  redeploy: {
    version: string
    deploymentId: string
    changed: string[] | null
    /** The live version was released from this computer. So whatever differs now was changed here since. */
    isFromHere: boolean
  } | null
  testHostname: string | null
  /** `drafted` says who has written them: "Edited in Plovin", or a line that names an agent. Null: somebody on another computer. */
  releaseNotes: (ReleaseNotes & { drafted: string | null }) | null
  draftingNotes: boolean
  notesError: string | null
  featuresDoc: string
  summary: { features: number; phases: number; migrations: number; scenariosPassed: number }
  /** "#releases on Slack" */
  channel: string | null
  schedule:
    | (Pick<ReleaseSchedule, 'id' | 'at' | 'version' | 'options' | 'createdAt'> & { overdue: boolean })
    | null
  postValidation: PostValidation | null
  /** Why no release can begin, in sentences. Empty while the stage is live and nothing newer has passed. */
  blockers: string[]
  outcome: { tone: 'danger' | 'warning' | 'success'; title: string; body: string } | null
  /** What a failed or interrupted release has changed and couldn't put back yet. */
  leftovers: Leftover[]
  error: string | null
}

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

/** Sealed on this computer. */
export interface ProductionSetup {
  hostname: string
  /** Null: to the proxy. */
  dnsTarget: string | null
  /** Through Cloudflare's own proxy. */
  proxied: boolean
  smokePaths: string[]
  migrationCommand: string | null
  extraHosts: string[]
  /** The first is the application's own. Empty: chosen automatically. */
  ports: HostPort[]
  containerPort: number | null
  /** Production's own, laid over the test environment's. */
  env: Record<string, string>
  /** Secret values that were replaced: what still runs may print them. */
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
  /** Lines "NAME=value", laid over the stored ones. */
  env?: string
  envRemove?: readonly string[]
}

/** The setup together with the test environment's, for the stage's route. Free of any variable's value. */
export interface ProductionConfig extends ReleasedSetup {
  dnsTarget: string
  dnsTargetFrom: 'setup' | 'test' | 'proxy' | 'host' | 'route'
  /** What the target is when the setup has none. */
  defaultDnsTarget: string | null
  migrationCommand: string | null
  extraHosts: readonly string[]
  containerPort: number
  ports: readonly HostPort[]
  autoHostPorts: [number, number]
}

// ── What goes out, and what has gone out ─────────────────────────────────────────────────────────────────────────

/** The version that passed the test environment. */
export interface ReleaseImage extends Tested {
  /** "acme/shop:1a2b3c4"; "vercel:shop" or "github-actions:deploy.yml" where no image was built. */
  name: string
  version: string
  commit: string | null
  /** The test deployment that has shown it. */
  deploymentId: string
}

/** What a release was started with, by which a later one tells what has changed. No values. */
export interface Applied {
  /** A fingerprint of the variables. */
  env: string
  names: string[]
  /** For earlier versions of the application: now the entry's config tells them. */
  extraHosts: string[]
  /** "3000:24000"; null where no port is published. */
  mapping: string | null
}

/**
 * All that it takes to put a release back, or to come back to it. It stands in the run's log, so that any computer of the
 * team can do either, and in a file, for when the log can't be read.
 */
export interface ReleaseEntry {
  plan: DeployPlan
  /** Where and how it was published: a way back doesn't ask for the setup of today, nor for one on this computer. */
  config: ProductionConfig
  applied: Applied | null
  /** The live version once more, with another setup. */
  redeploy: boolean
  /** What its notes call it: “v1.5.0”. */
  called: string | null
}

export type ReleaseMode = 'deploy' | 'redeploy' | 'retry' | 'rollback'

/** What must be put back and couldn't be yet. It is tried again by itself. */
export interface Leftover {
  /** "shop.example.com still leads to v3." */
  text: string
  /** What to do without the application: "Start its container on 10.20.0.20:" */
  byHand: string
  /** What does that in a shell, to be copied. Null: it is done on a page. */
  command: string | null
}

export interface ReleaseSchedule {
  id: string
  projectId: string
  at: string
  /** Only this one goes out: another one on the test address has to be scheduled anew. */
  version: string
  options: ReleaseOptions
  createdAt: string
  /** The user who has scheduled it: it waits while somebody else is signed in. */
  by: string | null
  workspaceId: string | null
}

export interface PostValidation {
  status: 'skipped' | 'running' | 'passed' | 'failed'
  passed: number
  total: number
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
  /** Whenever it has grown, and before anything is changed that it tells of. */
  | { type: 'release'; deploymentId: string; entry: ReleaseEntry }
  | {
      type: 'step'
      deploymentId: string
      key: DeployStepKey
      status: DeployStep['status']
      detail: string | null
      /** Nobody has seen its end: somebody has stopped it, or the connection is lost. */
      isCut?: boolean
    }
  | { type: 'canceled'; deploymentId: string }
  /**
   * About a rollback, which has no run of its own that would tell: this computer works on it, or not any more. Whoever
   * began last has it.
   */
  | { type: 'sign'; deploymentId: string; device: string; since: string; over: boolean }
  /** What a failed release has put back, or couldn't. */
  | { type: 'undone'; deploymentId: string; undone: Undone[] }
  | { type: 'schedule'; id: string; at: string; version: string; options: ReleaseOptions }
  | { type: 'schedule-canceled'; id: string; at: string }
  /** What the checklist has asked is meant so. `of`: a digest, which no redaction changes. */
  | { type: 'agreed'; of: string }
  | { type: 'stopped-previous'; deploymentId: string; container: string }
  | { type: 'post-validation'; deploymentId: string; passed: number; total: number; failed: string[] }

export type LoggedEvent = Stage10Event & { ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage10Phase =
  'locked' | 'running' | 'interrupted' | 'failed' | 'live' | 'setup' | 'scheduled' | 'blocked' | 'ready'

export interface Stage10Working extends Work {
  step: DeployStepKey | null
  /** "undo": what a release has left half-way is put back. */
  kind: 'deploy' | 'redeploy' | 'rollback' | 'undo'
}

/** Beside the pipeline service's own: what only this computer can find out. They are shown when there is something to say. */
export type OwnCheckKey =
  'address_free' | 'stored_data' | 'served_throughout' | 'as_tested' | 'other_services' | 'untested_code'
export type CheckKey = PreflightKey | OwnCheckKey

export interface LocalCheck {
  passed: boolean
  detail: string
  /** The tool whose page mends it. */
  toolId: string | null
  /** Somebody may want it so. This stands for what they are told then: of anything else they are asked again. */
  asks?: string
}

export interface PreflightRow {
  key: CheckKey
  label: string
  /** Null: nobody has looked yet. */
  passed: boolean | null
  detail: string | null
  toolId: string | null
  /** The stage that mends it. */
  stageNumber: number | null
  /** Whose verdict it is. */
  source: 'api' | 'plovin'
  /** What somebody has to confirm before the release; this goes back with the click. Null: nothing. */
  asks: string | null
}

export type ReleaseStepView = Omit<DeployStepView, 'startedAt' | 'lines'>

export interface ReleaseView {
  deploymentId: string
  version: string
  /** “v1.5.0”, where its notes have given it a number. */
  called: string | null
  image: string | null
  result: 'in_progress' | 'succeeded' | 'failed' | 'rolled_back'
  /** The version that a rollback went back to. */
  rollbackOf: string | null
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
  /** Newest first. */
  runs: Run[]
  nextRunNumber: number
  phase: Stage10Phase
  image: ReleaseImage | null
  testUrl: string | null
  preflight: PreflightRow[]
  preflightPassed: boolean
  /** Why the live version stops before the next one starts, on the user's own host. Null: both run until the switch. */
  stopsFirst: 'ports' | 'data' | null
  /** The rows are those of the last look: they are being checked again. */
  checking: boolean
  steps: ReleaseStepView[]
  /** The newest. */
  deployment: ReleaseView | null
  production: {
    hostname: string | null
    url: string | null
    /** What the address leads to, asked at the proxy; what the records say, while that can't be asked. */
    live: { version: string; called: string | null; at: string | null; by: string | null } | null
    /** What "Roll back" brings back, whatever the stage's phase. Its deployment's id goes back with the click. */
    previous: {
      version: string
      deploymentId: string
      until: string
      /** Where that is: the setup may name another address for the next release. */
      hostname: string | null
    } | null
    /** Why there is no way back to the version before, although it isn't long ago. */
    noWayBack: string | null
    health: EnvironmentRecord['health']
    host: string | null
  }
  releases: ReleaseView[]
  lastRollback: { version: string; by: string | null; at: string } | null
  config: ProductionConfig | null
  /** Why the setup can't be read, which isn't that there is none. */
  configProblem: string | null
  variables: { own: string[]; inherited: string[]; changes: string[] } | null
  /** What the next release changes. Null: nobody can tell. */
  differences: {
    /** "DATABASE_URL added". Null: nothing is live, or nobody can tell what that was started with. */
    changed: string[] | null
    /** Variables with the address of one of the test environment's own data stores. */
    testStores: string[]
  } | null
  /** The live version, which can go out once more with the present setup. The deployment's id goes back with the click. */
  redeploy: {
    version: string
    deploymentId: string
    changed: string[] | null
    /** The live version went out from this computer, so what is different now has been changed since. */
    isFromHere: boolean
  } | null
  testHostname: string | null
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
  /** Empty while the stage is live and nothing newer has passed. */
  blockers: string[]
  outcome: { tone: 'danger' | 'warning' | 'success'; title: string; body: string } | null
  /** What a failed or cut-off release has left behind. */
  leftovers: Leftover[]
  error: string | null
}

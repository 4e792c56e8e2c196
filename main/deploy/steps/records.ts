// The vocabulary of a deployment: its plan, which grows from step to step, and what the steps are given and answer.

import type { SshHost } from '../../../common/connections'
import type { DeploySetup } from '../../../common/deploy-setup'
import type { Env } from '../../core/platform'
import type { Checkout } from '../../git'
import type { Project } from '../../session/records'
import type { DeployEnvironment, Deployment, DeployRoute, LineLevel } from '../records'
import type { Change } from '../way-back/records'

export interface ComposePlan {
  file: string
  /** The service that the address leads to. */
  service: string
  /** The stack's name on the host. */
  project: string
  /** The images that were built from the repository. */
  images: string[]
  /** The names of the other services. */
  stack: string[]
}

/** The container of the version that visitors see while the next one is deployed. */
export interface LiveContainer {
  container: string
  version: string | null
  port: number | null
}

export interface VercelPlan {
  teamId: string | null
  team: string
  project: string
  projectId: string | null
  /** When the project on Vercel got this deployment's variables. */
  preparedAt?: string
  deploymentId: string | null
  url: string | null
  inspectorUrl: string | null
  alias: string | null
  /** This is a rollback: the deployment on Vercel has passed before, and is taken as it was built. */
  isKept?: boolean
}

interface ActionsPlan {
  workflow: string
  workflowId: number | null
  /**
   * Ids of the runs that the commit had before another one was started. GitHub doesn't say which run a start has made: it is the
   * one that isn't among them. Undefined once that has been found.
   */
  runsBefore?: number[]
  runId: number | null
  runUrl: string | null
  /** The environment's address, as the workflow reports it, with its scheme. */
  url: string | null
}

/** A digest for each part of the setup. When a part has changed, a retry does its step again. */
export type SetupMarks = Record<'build' | 'container' | 'proxy' | 'dns' | 'smoke', string>

/**
 * What a deployment has decided and done so far. It is written to the run's log whenever a step has added to it, so that a retry
 * knows.
 */
export interface DeployPlan {
  deploymentId: string
  route: DeployRoute
  /** The commit's full id; null on a rollback to a version whose commit isn't known. */
  sha: string | null
  /** As people see it: "1a2b3c4" */
  version: string
  /** "acme/shop:1a2b3c4" */
  image: string
  /** "linux/amd64" */
  platform: string
  container: string
  hostname: string
  containerPort: number
  /** The host's port that leads to the container; null until the container has been started. */
  hostPort: number | null
  /** The host's address, as the proxy reaches it. */
  forwardHost: string
  /** The host as people read it. */
  host: string
  https: boolean
  /** Where the address leads, if that isn't the proxy: what visitors see may come from another server. */
  elsewhere?: string
  dockerfile: string
  /** Null: the product is a single container. */
  compose: ComposePlan | null
  marks?: SetupMarks
  builtOn?: 'host' | 'local'
  previous: LiveContainer | null
  proxyId: number | null
  /** A value that the proxy answers with once it leads visitors to this version. */
  mark?: string
  /** The proxy has a certificate for the address. */
  tls?: boolean
  certId?: number | null
  vercel?: VercelPlan
  githubActions?: ActionsPlan
  /**
   * The migrations of a release: they have begun on production's data, or have failed after that. Undefined: they haven't begun. That they
   * have passed is told by the step.
   */
  migrations?: 'begun' | 'failed'
  /** The live version had to stop first, since two versions can't work on the stored data at once. */
  alone?: boolean
  /** Services that the live version uses too, and that were restarted for this one. */
  restarted?: string[]
  /** What has to be put back when the deployment fails, the newest change last. */
  changes: Change[]
  /** How to give the address back to the other site that had it before this first release. */
  tookOver?: Change[]
}

// ── Steps ────────────────────────────────────────────────────────────────────────────────────────────────────────

export interface StepContext {
  project: Pick<Project, 'id' | 'name' | 'facts' | 'stages'>
  environment: DeployEnvironment
  /** Where two people deploy at once, the deployment that was created last wins. */
  deployment: Pick<Deployment, 'id' | 'route' | 'createdAt'>
  /** Ids of the tools that the stage lists. The way onto the user's own host uses its four, whether they are listed or not. */
  tools: readonly string[]
  /** The version that visitors of the environment see, as the service has it. */
  liveVersion: string | null
  plan: DeployPlan
  /** Null: there is none on this computer. Only the way onto the user's own host needs one. */
  setup: DeploySetup | null
  /** A digest of everything in the setup that a container is started with. One with another mark has to be replaced. */
  setupMark: string
  /** The user's own host, whatever the route is. Null: none is set up on this computer. */
  host: SshHost | null
  checkout: Checkout
  env: Env
  signal: AbortSignal
  /** Adds a line to the step's log. The values of the setup's variables are taken out of it. */
  add(text: string, level?: LineLevel): void
  /** Shows what is being done now. */
  activity(text: string): void
  /** Once it has ended, the plan outlives a crash. */
  savePlan(): Promise<void>
  /** Notes what has to be put back after a failure. Wait for it before you make the change: a crash may come in between. */
  before(change: Change): Promise<void>
}

export interface StepResult {
  /** There was nothing to do. */
  skipped?: boolean
  /** One line for the list of the steps. */
  detail: string
  fact?: { kind: 'container' | 'proxy' | 'dns'; value: string; tone: 'default' | 'success' | 'warning' }
  /** The step has really called its tool, which counts as a sign that the tool works. */
  used?: boolean
}

export type StepFunction = (context: StepContext) => Promise<StepResult>

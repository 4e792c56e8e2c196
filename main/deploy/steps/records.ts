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
  /** Those that were built from the repository. */
  images: string[]
  /** The names of the other services. */
  stack: string[]
}

/** A version that was reachable before. */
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
  preparedAt?: string
  deploymentId: string | null
  url: string | null
  inspectorUrl: string | null
  alias: string | null
  /** On a way back: the deployment has passed before, and is taken as it was built. */
  isKept?: boolean
}

interface ActionsPlan {
  workflow: string
  workflowId: number | null
  /** The commit's runs from before another one was started, as long as that isn't seen. */
  runsBefore?: number[]
  runId: number | null
  runUrl: string | null
  /** The environment's address, as the workflow reports it, with its scheme. */
  url: string | null
}

/** A digest for each part of the setup: a part whose mark has changed is done again. */
export type SetupMarks = Record<'build' | 'container' | 'proxy' | 'dns' | 'smoke', string>

/** Kept in the run's log each time that a step has added to it, so that a retry knows what was done. */
export interface DeployPlan {
  deploymentId: string
  route: DeployRoute
  /** The whole commit; null on a way back to a version of which none is known. */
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
  /** On which the host publishes the container. */
  hostPort: number | null
  forwardHost: string
  /** The host as people read it. */
  host: string
  https: boolean
  /** Where the name leads, if that isn't the proxy: what visitors see may be another server's. */
  elsewhere?: string
  dockerfile: string
  compose: ComposePlan | null
  marks?: SetupMarks
  builtOn?: 'host' | 'local'
  previous: LiveContainer | null
  proxyId: number | null
  /** What the proxy tells of itself once it leads visitors to this version. */
  mark?: string
  /** A certificate is served. */
  tls?: boolean
  certId?: number | null
  vercel?: VercelPlan
  githubActions?: ActionsPlan
  /** The version before had to stop first: the stored data allows no second one beside it. */
  alone?: boolean
  /** Services of the live version, too, that were started anew for this one. */
  restarted?: string[]
  /** What a failure has to put back, the newest last. */
  changes: Change[]
  /** Another site had the address before this first release: that is its way back. */
  tookOver?: Change[]
}

// ── Steps ────────────────────────────────────────────────────────────────────────────────────────────────────────

export interface StepContext {
  project: Pick<Project, 'id' | 'name' | 'facts' | 'stages'>
  environment: DeployEnvironment
  /** Where two people deploy at once, the one that was created last wins. */
  deployment: Pick<Deployment, 'id' | 'route' | 'createdAt'>
  /** Those of the stage. The way through the user's own host has its four, whatever the stage lists. */
  tools: readonly string[]
  /** What the environment shows, as the service has it. */
  liveVersion: string | null
  plan: DeployPlan
  /** Null on the routes that need none. */
  setup: DeploySetup | null
  /** A digest of everything in the setup that makes a container another one: a container with another mark is replaced. */
  setupMark: string
  host: SshHost | null
  checkout: Checkout
  env: Env
  signal: AbortSignal
  /** A line of the step's log. The values of the setup's variables are taken out of it. */
  add(text: string, level?: LineLevel): void
  /** Shows what is being done now. */
  activity(text: string): void
  /** Ends once the plan would outlive a crash. */
  savePlan(): Promise<void>
  /** To be called before the change is made: ends once it would be undone after a crash. */
  before(change: Change): Promise<void>
}

export interface StepResult {
  /** There was nothing to do. */
  skipped?: boolean
  /** One line for the list of the steps. */
  detail: string
  fact?: { kind: 'container' | 'proxy' | 'dns'; value: string; tone: 'default' | 'success' | 'warning' }
  /** The step has called its tool. */
  used?: boolean
}

export type StepFunction = (context: StepContext) => Promise<StepResult>

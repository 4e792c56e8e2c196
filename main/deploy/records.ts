// How a product gets onto a server, as the pipeline service keeps it: every deployment with its steps, and what each
// environment is made of.

import type { DeployRoute, DeployStepKey, STEP_STATUSES } from '../../common/deployments'

export type DeployEnvironment = 'test' | 'production'
export type { DeployRoute, DeployStepKey }

export interface Deployment {
  id: string
  environment: DeployEnvironment
  route: DeployRoute
  /** The version as people see it. Null on a deployment that the service made by itself, until the application names it. */
  imageTag: string | null
  commit: string | null
  /**
   * The names of the features that this version has from the newest iteration. People may have chosen others since. Missing: nobody has
   * noted them.
   */
  features?: string[]
  source: PhasePreview | null
  steps: DeployStep[]
  result: 'in_progress' | 'succeeded' | 'failed' | 'rolled_back'
  /** The runs that worked on it, oldest first. */
  runIds: string[]
  /** On a rollback: the deployment whose version it brings back. */
  rollbackTargetDeploymentId: string | null
  /** The id of the member who has begun it. Null: the service has made it by itself. */
  triggeredBy: string | null
  options: ReleaseOptions | null
  createdAt: string
  finishedAt: string | null
}

/** A test deployment that shows a build phase before the product is tested. */
export interface PhasePreview {
  kind: 'phase'
  stageNumber: number
  phaseId: string
  phaseNumber: number
  phaseName: string
}

export interface DeployStep {
  key: DeployStepKey
  status: (typeof STEP_STATUSES)[number]
  startedAt: string | null
  finishedAt: string | null
  error: string | null
  likelyCauses: string[]
}

export interface ReleaseOptions {
  postReleaseNotes?: boolean
  runFullValidation?: boolean
  keepOldContainer24h?: boolean
}

/** What the service knows of an environment, in words for everybody who looks at the project. */
export interface EnvironmentRecord {
  url: string | null
  /** The server, or the place at a hosting service: "Vercel · Acme / shop" */
  host: string | null
  /** The container's name, or what a hosting service has in its place. */
  container: string | null
  /** How the proxy leads the address on, as "shop.example.com → :3001" */
  proxy: string | null
  /** What is known of the DNS record, as "shop.example.com → 203.0.113.7" */
  dns: string | null
  health: 'unknown' | 'healthy' | 'degraded'
  liveVersion: string | null
  lastDeployedAt: string | null
}

export interface PreflightChecklist {
  items: { key: PreflightKey; label: string; passed: boolean; detail: string }[]
}
export type PreflightKey =
  | 'image_signed_scanned'
  | 'validation_approved'
  | 'migrations_reviewed'
  | 'rollback_target_kept'
  | 'cloudflare_token_valid'
  | 'dns_tunnel_ready'

export interface ReleaseNotes {
  version: string | null
  body: string
  updatedAt: string
}

/** What a container was given besides its image. Only names are kept, and no values. */
export interface Given {
  variables: string[]
  /** Names that only this container resolves. */
  hosts: string[]
  /** Files and folders of its host that production doesn't keep. */
  mounts: string[]
  /** In what the container differs from its image: "command", "user", "health check" */
  settings: string[]
}

/** What a version had on the test environment. In production, it may lack some of it. */
export interface Tested {
  /** Undefined: the log of its deployment can't be read. */
  given?: Given
  /** The compose file's other services. */
  services?: readonly string[]
}

/** What was tidied up after a deployment. */
export interface CleanedUp {
  /** Names of the containers that were stopped, and stay for a way back. */
  stopped: string[]
  /** Names of the containers that were removed. */
  removed: string[]
  /** Addresses that the environment had before. */
  closed: string[]
}

/** A line of a step's log. */
export interface StepLine {
  /** The local time: "14:03:59" */
  t: string
  level: LineLevel
  text: string
}

/** "cmd": a command that is run. "dim": the output of another program. "retry": why something is tried again. */
export type LineLevel = 'info' | 'warn' | 'error' | 'dim' | 'cmd' | 'ok' | 'retry'

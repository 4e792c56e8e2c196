// What the test deployment stage knows and tells: its events, what its agents found and said, and what its screen is shown.

import type { ComposeFacts } from '../../../common/deployments'
import type { StageView, Work } from '../../core/bridge/stage-view'
import type { CleanedUp, DeployRoute, DeployStep, DeployStepKey, Given, StepLine } from '../../deploy/records'
import type { StepCode } from '../../deploy/steps/errors'
import type { DeployPlan, StepResult } from '../../deploy/steps/records'
import type { Undone } from '../../deploy/way-back/records'
import type { IntegrationRecord } from '../../integrations/records'
import type { Run } from '../../session/records'
import type { AgentFields } from '../common/deploying/setup/fields'
import type { SetupView } from '../common/deploying/setup/records'

// ── What this computer keeps ─────────────────────────────────────────────────────────────────────────────────────

/** What only this computer knows of a deployment. A rollback to its version needs it. */
export interface DeploymentIndexEntry {
  sha?: string | null
  version?: string
  image?: string
  /** Null: the version runs in a single container. Missing: nobody knows any more, and a rollback goes by the present setup. */
  compose?: { file: string; service: string } | null
  /** For a preview: the merged phase that it shows. */
  phase?: { id: string; number: number; name: string }
  runIds?: string[]
}

/** A merged phase that the user wants to see deployed before the whole product is tested. */
export interface PhaseRequest {
  id: string
  number: number
  name: string
  /** The phase's merge commit. */
  sha: string
}

// ── Before deploying ─────────────────────────────────────────────────────────────────────────────────────────────

/** The checks, in the order in which they are shown. */
export const PREFLIGHT_KEYS = [
  'work',
  'host',
  'host_ports',
  'proxy',
  'dns',
  'tls',
  'variables',
  'port',
] as const

export interface PreflightItem {
  key: (typeof PREFLIGHT_KEYS)[number]
  label: string
  /** "fixed": it was wrong, and the preflight or a later step puts it right. Only "fail" blocks. */
  status: 'ok' | 'fixed' | 'warn' | 'fail'
  detail: string
}

export interface VariableNeed {
  name: string
  /** Its value in the repository's example file, as ".env.example". Null: it has none. */
  example: string | null
}

export interface PreflightResult {
  deploymentId: string
  at: string
  checks: PreflightItem[]
  /** Variables that the application may need and nobody has set. */
  needs: VariableNeed[]
}

// ── What an agent finds out about a failure ──────────────────────────────────────────────────────────────────────

export type SetupChanges = Partial<AgentFields>

export interface DiagnosisFix {
  title: string
  where: 'code' | 'setup' | 'host' | 'integration'
  detail: string
  files: string[]
  /** A unified diff. */
  patch: string | null
  setup: SetupChanges | null
  /** For the test host. The application never runs them. */
  commands: string[]
}

export interface Diagnosis {
  deploymentId: string
  step: DeployStepKey
  /** When the step failed. If it fails again, this diagnosis doesn't belong to the new failure. */
  failedAt: string | null
  status: 'running' | 'done' | 'failed' | 'stopped'
  startedAt: string
  finishedAt: string | null
  agent: string | null
  model: string | null
  costUsd: number
  activity: string | null
  /** What the agent has done last, one line for each action. */
  trail: string[]
  summary: string | null
  rootCause: string | null
  confidence: 'high' | 'medium' | 'low' | null
  evidence: string[]
  fixes: DiagnosisFix[]
  /** The agent's whole answer, kept only when it couldn't be understood. */
  raw: string | null
  error: string | null
}

// ── The conversation about the deployment ────────────────────────────────────────────────────────────────────────

export interface AgentCommit {
  sha: string
  subject: string
  /** The name of the base branch. */
  branch: string
  files: number
  additions: number
  deletions: number
  pushed: boolean
  pushError: string | null
  /** The base branch takes pull requests only, and the commit waits in one. */
  waits?: boolean
  /** The commit conflicts with what is on the base branch by now. */
  isConflict?: boolean
  /** The local branch that has the commit while it isn't on the base branch. */
  keptOn: string | null
}

export interface SetupChangeRow {
  /** "Container port" */
  field: string
  before: string
  after: string
}

export interface DeployChatMessage {
  id: string
  from: 'user' | 'agent'
  /** The application itself has written this request, and not the user. */
  by?: 'plovin'
  /**
   * The agent had read what the product prints, and visitors of the product can have a part in that. So an agent that may run
   * commands doesn't get to read this message.
   */
  heard?: true
  at: string
  text: string
  kind?: 'answer' | 'changed' | 'blocked' | 'failed' | 'stopped'
  model?: string | null
  costUsd?: number
  /** Variables that the user has to set. */
  variables?: { name: string; why: string | null; set: boolean }[]
  /** Commands that the user has to run on the test host. */
  commands?: string[]
  change?: { setup: SetupChangeRow[]; commit: AgentCommit | null }
  /** Changes of the setup that the agent may not make by itself. They count only when the user applies them. */
  suggested?: SetupChanges | null
}

/** Changes out of the conversation that haven't been deployed yet. */
export interface UndeployedChange {
  sha: string | null
  setup: boolean
  /** The image must be built again. */
  rebuild: boolean
}

export interface DeployChatView {
  messages: DeployChatMessage[]
  working: { since: string; activity: string; trail: string[] } | null
  undeployed: UndeployedChange | null
}

// ── Fixing by itself ─────────────────────────────────────────────────────────────────────────────────────────────

export interface AutoFixNote {
  step: DeployStepKey
  /**
   * Who has decided on the fix: the name of a known failure's rule, "diagnosis", "agent" or "plovin". "loop": nobody had to, since the
   * project's pipeline goes back to an earlier stage.
   */
  source: string
  title: string
  detail: string
  /** "asked": the user has to do something. "returned": an earlier stage runs again, and has to mend it. */
  outcome: 'applied' | 'asked' | 'failed' | 'gave_up' | 'returned'
  at: string
}

export interface AutoFixView {
  enabled: boolean
  attempts: number
  max: number
  active: { since: string; activity: string } | null
  trail: AutoFixNote[]
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export type StepFact = NonNullable<StepResult['fact']>

export type Stage08Event =
  /** Logged again whenever the steps have added to the plan. */
  | { type: 'plan'; plan: DeployPlan }
  | { type: 'preflight'; deploymentId: string; preflight: PreflightResult }
  | {
      type: 'step'
      deploymentId: string
      key: DeployStepKey
      status: 'succeeded' | 'skipped'
      detail: string
      fact: StepFact | null
    }
  | {
      type: 'step'
      deploymentId: string
      key: DeployStepKey
      status: 'failed'
      detail: null
      failure: StepFailure
    }
  | { type: 'canceled'; deploymentId: string }
  /**
   * For a preview, which has no run of its own: the computer that works on it signs here, and once more when it is over. The
   * last one that has signed has the deployment.
   */
  | { type: 'sign'; deploymentId: string; device: string; since: string; over: boolean }
  /** Changes that were undone after a failure. */
  | { type: 'undone'; deploymentId: string; undone: Undone[] }
  /**
   * What the container of a version that has passed was given besides its image. `stored` names the files that it writes outside of
   * volumes, as "/app/shop.db": they are lost with the container.
   */
  | { type: 'given'; deploymentId: string; given: Given; stored: string | null }
  | ({ type: 'cleanup'; deploymentId: string } & Omit<CleanedUp, 'closed'> & Partial<CleanedUp>)
  | { type: 'diagnosis'; deploymentId: string; diagnosis: Diagnosis }

export type LoggedEvent = Stage08Event & { ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage08Phase =
  'locked' | 'running' | 'approved' | 'setup' | 'idle' | 'waiting' | 'interrupted' | 'failed' | 'live'

interface Stage08Working extends Work {
  step: DeployStepKey | null
}

/** What was found out about the project and its tools. The setup's dialog shows it, and suggests values from it. */
export interface DeployFacts {
  host: { label: string; address: string; user: string } | null
  proxyManager: { url: string; host: string } | null
  cloudflare: boolean
  /** Whether the smoke test can open a browser here. */
  playwright: boolean
  dockerfile: string | null
  exposedPort: number | null
  suggestedHostname: string | null
  compose: ComposeFacts | null
  envExample: { file: string; text: string; keys: string[] } | null
  autoHostPorts: [number, number]
  vercel: {
    authorized: boolean
    teams: { id: string; slug: string; name: string }[] | null
    error: string | null
    suggestedProject: string
  } | null
  githubActions: {
    authorized: boolean
    repository: string | null
    workflows: { id: number; name: string; path: string; file: string }[]
    error: string | null
    suggested: string | null
  } | null
}

export interface StepFailure {
  toolId: string | null
  unreachable: boolean
  /** Null: the reason is none of those that are known. */
  code: StepCode | null
  /** The HTTP status that the address answered with. */
  status: number | null
}

export interface DeployStepView {
  key: DeployStepKey
  label: string
  toolId: string
  tool: string
  status: DeployStep['status']
  detail: string | null
  durationMs: number | null
  startedAt: string | null
  error: string | null
  likelyCauses: string[]
  /** The last lines of the step's log, while it runs or when it has failed. */
  lines: StepLine[]
}

export interface PhaseDeploy {
  phase: number
  /** Empty as long as the phase's deployment hasn't begun. */
  deploymentId: string
  version: string
  state: 'waiting' | 'running' | 'interrupted' | 'failed' | 'live' | 'replaced'
  at: string
  url: string | null
}

interface RollbackTarget {
  deploymentId: string
  version: string
  at: string
}

export interface Stage08View extends StageView {
  working: Stage08Working | null
  projectName: string
  route: DeployRoute
  runs: Run[]
  phase: Stage08Phase
  deployment: {
    id: string
    version: string
    commit: string | null
    image: string | null
    result: 'in_progress' | 'succeeded' | 'failed' | 'rolled_back'
    /** For a rollback: the version that it brings back. */
    rollbackTo: string | null
    /** The service made it when testing was approved, and nobody has begun with it. */
    automatic: boolean
    phase: { number: number; name: string } | null
    createdAt: string
    finishedAt: string | null
  } | null
  steps: DeployStepView[]
  counts: { done: number; failed: number; skipped: number; running: number; pending: number }
  /** Somebody has canceled the deployment, so the failure needs no explanation. */
  wasCanceled: boolean
  problem: { toolId: string | null; title: string; body: string; reachable: boolean } | null
  /** `onward` is a sentence on what to do next. The screen leaves it out when it has better advice. */
  outcome: {
    tone: 'success' | 'warning' | 'danger'
    title: string
    body: string
    onward: string | null
  } | null
  environment: {
    hostname: string | null
    url: string | null
    /** The version that answers at the address now. */
    live: { version: string; at: string | null } | null
    pending: { version: string; state: string; tone: 'default' | 'warning' | 'danger' } | null
    host: string | null
    container: string | null
    proxy: { value: string; tone: StepFact['tone'] | 'danger' } | null
    dns: { value: string; tone: StepFact['tone'] } | null
  }
  tools: (Pick<IntegrationRecord, 'toolId' | 'status'> & {
    name: string
    lastUsedAt: string | null
    /** When it stopped answering. Null: it answers. */
    since: string | null
    tokenExpiry: string | null
    optional: boolean
  })[]
  recent: {
    id: string
    version: string
    at: string
    state: 'waiting' | 'running' | 'failed' | 'rolled_back' | 'live' | 'replaced'
    phase: { number: number; name: string } | null
    rollbackOf: string | null
  }[]
  config: SetupView | null
  /** Why the saved setup can't be read. Null when it can, or when none was saved. */
  configProblem: string | null
  facts: DeployFacts
  /** Sentences on what the live version would lack in production. Null: nothing is known to be missing. */
  production: string | null
  rollbackTarget: RollbackTarget | null
  /** All versions that a rollback can bring back, the newest first. Those that were rolled back earlier are among them. */
  rollbackTargets: RollbackTarget[]
  /** The step that a retry begins with. */
  retryFrom: DeployStepKey | null
  input: { name: string; approved: boolean } | null
  gateReasons: string[]
  error: string | null
  /** A run that failed before it made a deployment. */
  runFailure: { run: number; message: string } | null
  checkout: string | null
  /** Testing isn't approved yet, so only previews of merged phases can be deployed. */
  early: boolean
  pendingPhase: { number: number; name: string } | null
  phaseDeploys: PhaseDeploy[]
  diagnosis: Diagnosis | null
  agent: DeployChatView
  preflight: PreflightResult | null
  autoFix: AutoFixView
}

export type DriveMode = 'start' | 'resume' | 'retry' | 'rollback' | 'phase'

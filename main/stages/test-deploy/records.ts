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

// ── The setup, as it is sent and shown ───────────────────────────────────────────────────────────────────────────

/** What only this computer knows of a deployment, for the way back to its version. */
export interface DeploymentIndexEntry {
  sha?: string | null
  version?: string
  image?: string
  compose?: { file: string; service: string } | null
  /** The phase that a preview shows. */
  phase?: { id: string; number: number; name: string }
  runIds?: string[]
}

/** A merged phase that is to be looked at before the product is tested. */
export interface PhaseRequest {
  id: string
  number: number
  name: string
  /** The phase's merge commit. */
  sha: string
}

// ── Before deploying ─────────────────────────────────────────────────────────────────────────────────────────────

/** In this order they are shown. */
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
  /** What the example file has for it. */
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
  /** When that step failed: a new failure of it has no diagnosis yet. */
  failedAt: string | null
  status: 'running' | 'done' | 'failed' | 'stopped'
  startedAt: string
  finishedAt: string | null
  agent: string | null
  model: string | null
  costUsd: number
  activity: string | null
  /** The agent's latest lines. */
  trail: string[]
  summary: string | null
  rootCause: string | null
  confidence: 'high' | 'medium' | 'low' | null
  evidence: string[]
  fixes: DiagnosisFix[]
  /** What the agent said when its answer couldn't be read. */
  raw: string | null
  error: string | null
}

// ── The conversation about the deployment ────────────────────────────────────────────────────────────────────────

export interface AgentCommit {
  sha: string
  subject: string
  /** The base branch. */
  branch: string
  files: number
  additions: number
  deletions: number
  pushed: boolean
  pushError: string | null
  /** The base branch changes by pull requests alone: it is in one. */
  waits?: boolean
  /** The commit doesn't go together with the base branch any more. */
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
  /** The application itself has asked. */
  by?: 'plovin'
  /** The agent had read what the product prints: what it says here is nothing for one that may run commands. */
  heard?: true
  at: string
  text: string
  kind?: 'answer' | 'changed' | 'blocked' | 'failed' | 'stopped'
  model?: string | null
  costUsd?: number
  /** To be set by the user. */
  variables?: { name: string; why: string | null; set: boolean }[]
  /** To be run by the user, on the test host. */
  commands?: string[]
  change?: { setup: SetupChangeRow[]; commit: AgentCommit | null }
  /** Proposed from what the product printed: it counts only when the user applies it. */
  suggested?: SetupChanges | null
}

/** What the conversation has changed and no deployment has yet. */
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
  /** A known failure's rule, "diagnosis", "agent", "loop", or "plovin". */
  source: string
  title: string
  detail: string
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
  /** Whenever the plan has grown. */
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
   * About a preview, which has no run of its own that would tell: this computer works on it, or not any more. Whoever
   * began last has it.
   */
  | { type: 'sign'; deploymentId: string; device: string; since: string; over: boolean }
  /** What a failed deployment has put back. */
  | { type: 'undone'; deploymentId: string; undone: Undone[] }
  /** What the version that has passed was given besides its image, and "/app/shop.db": what it stores where nothing keeps it. */
  | { type: 'given'; deploymentId: string; given: Given; stored: string | null }
  | ({ type: 'cleanup'; deploymentId: string } & Omit<CleanedUp, 'closed'> & Partial<CleanedUp>)
  | { type: 'diagnosis'; deploymentId: string; diagnosis: Diagnosis }

export type LoggedEvent = Stage08Event & { ts: string }

// ── What the screen is shown ─────────────────────────────────────────────────────────────────────────────────────

export type Stage08Phase =
  'locked' | 'running' | 'approved' | 'setup' | 'idle' | 'waiting' | 'interrupted' | 'failed' | 'live'

export interface Stage08Working extends Work {
  step: DeployStepKey | null
}

/** What was found about the project and its tools, for the setup. */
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
  /** Missing where an older application has told it. */
  code?: StepCode | null
  /** The status of the address's answer. */
  status?: number | null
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
  /** The end of its log, of a step that runs or has failed. */
  lines: StepLine[]
}

export interface PhaseDeploy {
  phase: number
  /** Empty while there is none yet. */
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
    /** The version that it brings back. */
    rollbackTo: string | null
    /** The service has made it by itself, and it hasn't begun. */
    automatic: boolean
    phase: { number: number; name: string } | null
    createdAt: string
    finishedAt: string | null
  } | null
  steps: DeployStepView[]
  counts: { done: number; failed: number; skipped: number; running: number; pending: number }
  /** Somebody has stopped it: that needs no explanation. */
  wasCanceled: boolean
  problem: { toolId: string | null; title: string; body: string; reachable: boolean } | null
  /** `onward`: what leads on, unless something better is known by now. */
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
    /** Since when it hasn't answered. */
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
  /** Why the setup can't be read, which isn't that there is none. */
  configProblem: string | null
  facts: DeployFacts
  /** What the live version would miss in production, as it is. Null: nothing that is known. */
  production: string | null
  rollbackTarget: RollbackTarget | null
  /** All that can be chosen instead: also what a way back has left. The newest first. */
  rollbackTargets: RollbackTarget[]
  /** The step that a retry begins with. */
  retryFrom: DeployStepKey | null
  input: { name: string; approved: boolean } | null
  gateReasons: string[]
  error: string | null
  /** A run that failed before it made a deployment. */
  runFailure: { run: number; message: string } | null
  checkout: string | null
  /** Testing isn't approved yet: only merged phases can be looked at. */
  early: boolean
  pendingPhase: { number: number; name: string } | null
  phaseDeploys: PhaseDeploy[]
  diagnosis: Diagnosis | null
  agent: DeployChatView
  preflight: PreflightResult | null
  autoFix: AutoFixView
}

export type DriveMode = 'start' | 'resume' | 'retry' | 'rollback' | 'phase'

// What the test deployment stage remembers of a project while the application runs.

import type { SshHost } from '../../../common/connections'
import type { DeploySetup } from '../../../common/deploy-setup'
import type { ComposeModel } from '../../deploy/compose/model'
import type { Deployment, DeployStepKey, EnvironmentRecord, StepLine } from '../../deploy/records'
import type { IntegrationRecord } from '../../integrations/records'
import type { Stage } from '../../session/records'
import type { Production } from '../common/deploying/lacks'
import type { StageRecord } from '../common/record'
import type {
  DeployFacts,
  DeploymentIndexEntry,
  Diagnosis,
  LoggedEvent,
  PhaseRequest,
  Stage08Working,
} from './records'

/** Names of what goes on beside a deployment. */
export const DIAGNOSIS = 'diagnosis'
export const CHAT = 'chat'
export const AUTOPILOT = 'autopilot'

export interface Stage08Memory extends StageRecord {
  working: Stage08Working | null
  /** The stage that must be approved before: testing, or else the one before. */
  upstream: Stage | null
  /** Those to the test environment, the newest first. */
  deployments: Deployment[]
  /** By the deployment's id. */
  index: Record<string, DeploymentIndexEntry>
  integrations: IntegrationRecord[]
  /** By the tool's id: since when it hasn't answered. */
  since: Record<string, string>
  /** The newest deployment's events, in the order of their times. */
  events: LoggedEvent[]
  /** By the step's key: of the newest deployment, as far as this process knows them. */
  lines: Map<DeployStepKey, StepLine[]>
  setup: DeploySetup | null
  /** Why the setup can't be read: its key store is locked. There is one, and nothing may replace it. */
  setupProblem: string | null
  host: SshHost | null
  /** What production has of its own. Null: it isn't set up here. */
  production: Production | null
  facts: DeployFacts
  /** Which version the address leads to; a null version: none answers. Null: that couldn't be asked. */
  live: { version: string | null } | null
  /** This computer knows the way to the host, which can't be asked all the same. */
  isUnseen: boolean
  input: { name: string; approved: boolean } | null
  /** A waiting deployment was looked at, and has begun by itself or not. */
  autoTried: boolean
  phaseRequest: PhaseRequest | null
  diagnosis: Diagnosis | null
  /** The earliest step that the next retry must begin with. */
  retryAt: DeployStepKey | null
  /** As the newest preflight has resolved it. */
  composeModel: ComposeModel | null
  environment: EnvironmentRecord | null
}

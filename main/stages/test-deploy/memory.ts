// What the test deployment stage remembers of a project while the application runs.

import type { DeploySetup } from '../../../common/deploy-setup'
import type { ComposeModel } from '../../deploy/compose/model'
import type { DeployStepKey } from '../../deploy/records'
import type { IntegrationRecord } from '../../integrations/records'
import type { Production } from '../common/deploying/lacks'
import type { DeployingRecord } from '../common/deploying/record'
import type { DeployFacts, DeploymentIndexEntry, Diagnosis, LoggedEvent, PhaseRequest } from './records'

/** Names of what goes on beside a deployment. */
export const DIAGNOSIS = 'diagnosis'
export const CHAT = 'chat'
export const AUTOPILOT = 'autopilot'

export interface Stage08Memory extends DeployingRecord {
  /** By the deployment's id. */
  index: Record<string, DeploymentIndexEntry>
  integrations: IntegrationRecord[]
  /** By the tool's id: since when it hasn't answered. */
  since: Record<string, string>
  /** The newest deployment's events, in the order of their times. */
  events: LoggedEvent[]
  setup: DeploySetup | null
  /** What production has of its own. Null: it isn't set up here. */
  production: Production | null
  facts: DeployFacts
  /** Which version the address leads to; a null version: none answers. Null: that couldn't be asked. */
  live: { version: string | null } | null
  input: { name: string; approved: boolean } | null
  /** A waiting deployment was looked at, and has begun by itself or not. */
  autoTried: boolean
  phaseRequest: PhaseRequest | null
  diagnosis: Diagnosis | null
  /** The earliest step that the next retry must begin with. */
  retryAt: DeployStepKey | null
  /** As the newest preflight has resolved it. */
  composeModel: ComposeModel | null
}

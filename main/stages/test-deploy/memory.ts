// The test deployment stage's record of a project, while the application runs.

import type { DeploySetup } from '../../../common/deploy-setup'
import type { ComposeModel } from '../../deploy/compose/model'
import type { DeployStepKey } from '../../deploy/records'
import type { IntegrationRecord } from '../../integrations/records'
import type { ProductionSetup } from '../common/deploying/lacks'
import type { DeployingRecord } from '../common/deploying/record'
import type { DeployFacts, DeploymentIndexEntry, Diagnosis, LoggedEvent, PhaseRequest } from './records'

/** Names of the work that an agent does beside a deployment, as keys of `record.sideWork`. */
export const DIAGNOSIS = 'diagnosis'
export const CHAT = 'chat'
export const AUTOPILOT = 'autopilot'

export interface Stage08Memory extends DeployingRecord {
  /** What this computer alone knows of the deployments, by their ids. */
  index: Record<string, DeploymentIndexEntry>
  integrations: IntegrationRecord[]
  /** When tools stopped answering, by their ids. Tools that answer aren't in it. */
  since: Record<string, string>
  /** The events of the newest deployment, the oldest first. */
  events: LoggedEvent[]
  setup: DeploySetup | null
  /** Production's own setup. Null: there is none on this computer. */
  production: ProductionSetup | null
  facts: DeployFacts
  /**
   * The version that answers at the test address, which is null when nothing answers. The field itself is null when nobody
   * could find out.
   */
  live: { version: string | null } | null
  /** The document that the stage before has handed over. */
  input: { name: string; approved: boolean } | null
  /** It was decided already whether the waiting deployment begins by itself: that happens once. */
  autoTried: boolean
  /** The merged phase that the user wants to see, until its preview has begun and ended. */
  phaseRequest: PhaseRequest | null
  diagnosis: Diagnosis | null
  /** The next retry begins with this step at the latest, even if it has passed: a known fix needs it. */
  retryAt: DeployStepKey | null
  /** The compose file as Docker understands it, read by the last preflight check. */
  composeModel: ComposeModel | null
}

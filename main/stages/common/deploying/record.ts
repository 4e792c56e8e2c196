// What every stage that deploys remembers of its environment, beside what all stages remember.

import type { SshHost } from '../../../../common/connections'
import type { Work } from '../../../core/bridge/stage-view'
import type { Deployment, DeployStepKey, EnvironmentRecord, StepLine } from '../../../deploy/records'
import type { Stage } from '../../../session/records'
import type { StageRecord } from '../record'

export interface DeployingRecord extends StageRecord {
  working: (Work & { step: DeployStepKey | null }) | null
  /** The stage that must be approved before. */
  upstream: Stage | null
  /** Those to the stage's environment, the newest first. */
  deployments: Deployment[]
  environment: EnvironmentRecord | null
  /** This computer knows the way to the host, which can't be asked all the same. */
  isUnseen: boolean
  /** The newest deployment's, as far as this process knows them. */
  lines: Map<DeployStepKey, StepLine[]>
  host: SshHost | null
  /** Why the setup can't be read: its key store is locked. There is one, and nothing may replace it. */
  setupProblem: string | null
}

/** Before anything is known. */
export const nothingDeployed = (): Omit<DeployingRecord, keyof StageRecord> => ({
  upstream: null,
  deployments: [],
  environment: null,
  isUnseen: false,
  lines: new Map(),
  host: null,
  setupProblem: null,
})

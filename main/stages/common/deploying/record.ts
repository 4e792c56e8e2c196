// What the two stages that deploy remember of their environment, beside what all stages remember.

import type { SshHost } from '../../../../common/connections'
import type { Work } from '../../../core/bridge/stage-view'
import type { Deployment, DeployStepKey, EnvironmentRecord, StepLine } from '../../../deploy/records'
import type { Stage } from '../../../session/records'
import type { StageRecord } from '../record'

export interface DeployingRecord extends StageRecord {
  working: (Work & { step: DeployStepKey | null }) | null
  /** The stage whose result is deployed. It must be approved before. */
  upstream: Stage | null
  /** All deployments to the stage's environment. The newest comes first. */
  deployments: Deployment[]
  environment: EnvironmentRecord | null
  /** What runs on the host can't be told now, though this computer knows how to reach it. */
  isUnseen: boolean
  /** The newest deployment's lines, by step, as far as this process knows them. */
  lines: Map<DeployStepKey, StepLine[]>
  /** The host to deploy to. Null: the user hasn't set one up on this computer. */
  host: SshHost | null
  /**
   * Why the setup can't be read, as when the system's key store is locked. There is a setup then, and nothing may
   * replace it.
   */
  setupProblem: string | null
}

/** The fields before anything is known. */
export const nothingDeployed = (): Omit<DeployingRecord, keyof StageRecord> => ({
  upstream: null,
  deployments: [],
  environment: null,
  isUnseen: false,
  lines: new Map(),
  host: null,
  setupProblem: null,
})

// What else happens around a deployment: the preflight check before it, and the automatic fixes after it. Those parts build on
// this folder, so they hand in their functions here instead of being imported. Without them, a deployment does its steps alone.

import type { StepContext } from '../../../deploy/steps/records'
import type { Stage } from '../../../session/records'
import type { Stage08Memory } from '../memory'
import type { DriveMode, Stage08Event } from '../records'

/** Why a deployment can't succeed. */
export interface Blocked {
  problem: string
  /** Docker on the test host doesn't answer. */
  isDockerDown?: boolean
}

interface DeploymentHooks {
  /**
   * Checks the setup before the first step, when the product goes to the user's own host. It corrects what it can, also in the
   * setup, and logs its findings with `tell`. Answers why the deployment can't succeed, or null.
   */
  preflight(
    record: Stage08Memory,
    context: StepContext,
    tell: (event: Stage08Event) => void,
    /** Approved work that isn't in this version yet, as sentences for the user. */
    missing: readonly string[],
  ): Promise<Blocked | null>
  /** The service has the deployment. An attempt that fails before that isn't told of here. */
  onBegin(record: Stage08Memory, trigger: 'user' | 'auto', mode: DriveMode): void
  onPassed(record: Stage08Memory): void
  /** Not called after a cancel or a failed rollback. `returned`: the earlier stage that the work went back to, if it did. */
  onFailed(record: Stage08Memory, returned: Stage | null): void
}

let hooks: DeploymentHooks = {
  preflight: async () => null,
  onBegin: () => {},
  onPassed: () => {},
  onFailed: () => {},
}

export function handInToDrive(parts: Partial<DeploymentHooks>): void {
  hooks = { ...hooks, ...parts }
}

export const deploymentHooks = (): Readonly<DeploymentHooks> => hooks

// Where the stage stands, what is missing for it, and with which step a failed deployment goes on.

import type { DeployStepKey } from '../../../deploy/records'
import type { Stage08Memory } from '../memory'
import type { Stage08Phase } from '../records'

export function phaseOf(_r: Stage08Memory): Stage08Phase {
  throw new Error('This isn’t built yet.')
}

/** What keeps it from deploying on this computer. */
export function setupMissing(_r: Stage08Memory): string | null {
  throw new Error('This isn’t built yet.')
}

/** Null: the newest deployment didn't fail, or on another way than the stage takes now. */
export function retryFrom(_r: Stage08Memory): DeployStepKey | null {
  throw new Error('This isn’t built yet.')
}

/** What keeps the deployment from being approved. */
export function gateReasons(_r: Stage08Memory): string[] {
  throw new Error('This isn’t built yet.')
}

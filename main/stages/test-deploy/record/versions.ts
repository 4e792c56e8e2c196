// The versions of a project's test environment: which one a deployment stands for, which one is live, which one a rollback brings
// back.

import type { Deployment } from '../../../deploy/records'
import type { Stage08Memory } from '../memory'

type Known = Pick<Stage08Memory, 'deployments' | 'index'>

/** "1a2b3c4" */
export function versionOf(_r: Known, _deployment: Deployment): string {
  throw new Error('This isn’t built yet.')
}

export function liveDeployment(_r: Known): Deployment | null {
  throw new Error('This isn’t built yet.')
}

/** The newest that passed with another version than the live one. */
export function rollbackTarget(_r: Known): Deployment | null {
  throw new Error('This isn’t built yet.')
}

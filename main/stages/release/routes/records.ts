// What the steps of a release are given. They are the deployment's own, with what production does differently.

import type { StepContext, StepResult } from '../../../deploy/steps/records'
import type { ReleaseEntry } from '../records'

export interface ReleaseContext extends StepContext {
  environment: 'production'
  /** A retry goes on in the way of the release that has failed. */
  mode: 'deploy' | 'redeploy' | 'rollback'
  /** The entry's plan is the context's. */
  entry: ReleaseEntry
  /** What runs in the new version before it starts. */
  migrationCommand: string | null
  /** How the test environment's variables were changed for production, in lines for the log. */
  notes: readonly string[]
  /** The host's ports on which the test environment is reached. Empty: they are chosen automatically. */
  testPorts: readonly number[]
}

export type ReleaseStep = (context: ReleaseContext) => Promise<StepResult>

// What the steps of a release work with: all that the steps of a test deployment have, and what only production needs.

import type { StepContext, StepResult } from '../../../deploy/steps/records'
import type { ReleaseEntry } from '../records'

export interface ReleaseContext extends StepContext {
  environment: 'production'
  /** A retry has the mode of the release that has failed. */
  mode: 'deploy' | 'redeploy' | 'rollback'
  /** What is kept of the release. Its `plan` is the same object as that of the context. */
  entry: ReleaseEntry
  /** The command that runs the new version's migrations before it starts. Null: there is none, or the version was live before. */
  migrationCommand: string | null
  /** Lines for the log that say how the test environment's variables were changed for production. */
  notes: readonly string[]
  /** The host's ports on which the test environment is reached. Empty: they are chosen automatically. */
  testPorts: readonly number[]
}

export type ReleaseStep = (context: ReleaseContext) => Promise<StepResult>

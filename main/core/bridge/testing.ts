// Stage 07, testing: its checks and findings, and the policy that governs a run.

import type { OutputLine, Stage07View } from '../../stages/checks/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'
import type { TestingOverrides, TestingPolicyState } from './testing-policy'

export const Stage07Channels = channels('stage07:', {
  /** With `refresh`, the stage is read from the services again. */
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage07View>>(),
  start: ask<(projectId: string, options?: StartOptions) => Result<Stage07View>>(),
  resume: ask<(projectId: string) => Result<Stage07View>>(),
  /** Runs a single check again. `check` is its key, as "lint". */
  rerun: ask<(projectId: string, check: string) => Result<Stage07View>>(),
  cancel: ask<(projectId: string) => Result<Stage07View>>(),
  dismiss: ask<(projectId: string, findingId: string, reason: string) => Result<Stage07View>>(),
  dismissMany: ask<(projectId: string, findingIds: string[], reason: string) => Result<Stage07View>>(),
  /** Has the coding agent fix one finding. */
  fix: ask<(projectId: string, findingId: string) => Result<Stage07View>>(),
  /**
   * Has the coding agent fix findings of one check, each as a task that the build stage lists as well. Without ids, these are all that it
   * can fix.
   */
  createFixTasks: ask<(projectId: string, check: string, findingIds?: string[]) => Result<Stage07View>>(),
  stopFix: ask<(projectId: string) => Result<Stage07View>>(),
  /**
   * `mark` is the digest of what the user was shown. If something has changed since, the approval is refused. `belonging`: those
   * of the user's uncommitted files that belong to the product.
   */
  approve:
    ask<
      (
        projectId: string,
        note: string | null,
        mark: string,
        belonging?: readonly string[],
      ) => Result<Stage07View>
    >(),
  /**
   * Keeps which of the user's uncommitted files belong to the product. The checks run again that haven't seen the product with just
   * these.
   */
  pickFiles: ask<(projectId: string, paths: readonly string[]) => Result<Stage07View>>(),
  /** What a check has printed, or a fix. `key` is "lint" or "fix:fnd_1". */
  checkLog: ask<(projectId: string, key: string) => Result<OutputLine[]>>(),
  /** Copies the run's results to the clipboard, and answers the text. */
  share: ask<(projectId: string) => Result<string>>(),
  /** Shows a file of the checkout in the system's file manager. */
  reveal: ask<(projectId: string, path: string) => Result<null>>(),
  /** The stage has changed. */
  event: news<(view: Stage07View) => void>(),
})

export const TestingChannels = channels('testing:', {
  policy: ask<(projectId: string) => Result<TestingPolicyState>>(),
  savePolicy: ask<(projectId: string, overrides: TestingOverrides) => Result<TestingPolicyState>>(),
})

export interface StartOptions {
  /** Settings for this run alone, in place of the project's. */
  testing?: TestingOverrides | null
}

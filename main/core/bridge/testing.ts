// Stage 07, testing: its checks and findings, and the policy that governs a run.

import type { OutputLine, Stage07View } from '../../stages/checks/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'
import type { TestingOverrides, TestingPolicyState } from './testing-policy'

export const Stage07Channels = channels('stage07:', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage07View>>(),
  start: ask<(projectId: string, options?: StartOptions) => Result<Stage07View>>(),
  resume: ask<(projectId: string) => Result<Stage07View>>(),
  rerun: ask<(projectId: string, check: string) => Result<Stage07View>>(),
  cancel: ask<(projectId: string) => Result<Stage07View>>(),
  dismiss: ask<(projectId: string, findingId: string, reason: string) => Result<Stage07View>>(),
  dismissMany: ask<(projectId: string, findingIds: string[], reason: string) => Result<Stage07View>>(),
  fix: ask<(projectId: string, findingId: string) => Result<Stage07View>>(),
  createFixTasks: ask<(projectId: string, check: string, findingIds?: string[]) => Result<Stage07View>>(),
  stopFix: ask<(projectId: string) => Result<Stage07View>>(),
  approve: ask<(projectId: string, note: string | null, mark: string) => Result<Stage07View>>(),
  checkLog: ask<(projectId: string, check: string) => Result<OutputLine[]>>(),
  share: ask<(projectId: string) => Result<string>>(),
  reveal: ask<(projectId: string, path: string) => Result<null>>(),
  event: news<(view: Stage07View) => void>(),
})

export const TestingChannels = channels('testing:', {
  policy: ask<(projectId: string) => Result<TestingPolicyState>>(),
  savePolicy: ask<(projectId: string, overrides: TestingOverrides) => Result<TestingPolicyState>>(),
})

export interface StartOptions {
  /** For this run only. */
  testing?: TestingOverrides | null
}

// Stage 09, the validation of every requirement on the test address.

import type { Stage09View, TestAccount } from '../../stages/validation/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'
import type { TestingOverrides } from './testing-policy'

/** `mark` stands for what the user saw when they approved. If there is something newer by then, the approval is refused. */
export const Stage09Channels = channels('stage09:', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage09View>>(),
  start: ask<(projectId: string, options?: ValidationOptions) => Result<Stage09View>>(),
  cancel: ask<(projectId: string) => Result<Stage09View>>(),
  approve: ask<(projectId: string, note: string | null, mark: string) => Result<Stage09View>>(),
  screenshot: ask<(projectId: string, key: string) => Result<string | null>>(),
  downloadReport: ask<(projectId: string) => Result<string | null>>(),
  reveal: ask<(projectId: string, what: 'report' | 'screenshots' | 'traces') => Result<null>>(),
  setAutoFix: ask<(projectId: string, enabled: boolean) => Result<Stage09View>>(),
  stopAutoFix: ask<(projectId: string) => Result<Stage09View>>(),
  fix: ask<(projectId: string, answer?: string | null) => Result<Stage09View>>(),
  ignore: ask<(projectId: string, target: WaiverTarget, note: string | null) => Result<Stage09View>>(),
  setTestAccount: ask<(projectId: string, account: TestAccount | null) => Result<Stage09View>>(),
  event: news<(view: Stage09View) => void>(),
})

export interface ValidationOptions {
  /** For this run only. */
  testing?: TestingOverrides | null
  /** Makes a new plan of the scenarios, even when the features document is still the same. */
  replan?: boolean
}

export interface WaiverTarget {
  kind: 'scenario' | 'requirement'
  id: string
}

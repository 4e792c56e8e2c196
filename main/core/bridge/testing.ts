// Stage 07, testing: its checks and findings, and the policy that governs a run.

import type { OutputLine, Stage07View } from '../../stages/checks/records'
import type { Result } from '../result'
import type { TestingOverrides, TestingPolicyState } from './testing-policy'

export const Stage07Channels = {
  state: 'stage07:state',
  start: 'stage07:start',
  resume: 'stage07:resume',
  rerun: 'stage07:rerun',
  cancel: 'stage07:cancel',
  dismiss: 'stage07:dismiss',
  dismissMany: 'stage07:dismiss-many',
  fix: 'stage07:fix',
  createFixTasks: 'stage07:create-fix-tasks',
  stopFix: 'stage07:stop-fix',
  approve: 'stage07:approve',
  checkLog: 'stage07:check-log',
  share: 'stage07:share',
  reveal: 'stage07:reveal',
  event: 'stage07:event',
} as const

export const TestingChannels = {
  policy: 'testing:policy',
  savePolicy: 'testing:save-policy',
} as const

export interface StartOptions {
  /** For this run only. */
  testing?: TestingOverrides | null
}

export interface TestingRequests {
  'stage07:state': (projectId: string, refresh?: boolean) => Result<Stage07View>
  'stage07:start': (projectId: string, options?: StartOptions) => Result<Stage07View>
  'stage07:resume': (projectId: string) => Result<Stage07View>
  'stage07:rerun': (projectId: string, check: string) => Result<Stage07View>
  'stage07:cancel': (projectId: string) => Result<Stage07View>
  'stage07:dismiss': (projectId: string, findingId: string, reason: string) => Result<Stage07View>
  'stage07:dismiss-many': (projectId: string, findingIds: string[], reason: string) => Result<Stage07View>
  'stage07:fix': (projectId: string, findingId: string) => Result<Stage07View>
  'stage07:create-fix-tasks': (projectId: string, check: string, findingIds?: string[]) => Result<Stage07View>
  'stage07:stop-fix': (projectId: string) => Result<Stage07View>
  'stage07:approve': (projectId: string, note: string | null, mark: string) => Result<Stage07View>
  'stage07:check-log': (projectId: string, check: string) => Result<OutputLine[]>
  'stage07:share': (projectId: string) => Result<string>
  'stage07:reveal': (projectId: string, path: string) => Result<null>
  'testing:policy': (projectId: string) => Result<TestingPolicyState>
  'testing:save-policy': (projectId: string, overrides: TestingOverrides) => Result<TestingPolicyState>
}

export interface TestingPushes {
  'stage07:event': (view: Stage07View) => void
}

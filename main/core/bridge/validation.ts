// Stage 09, the validation of every requirement on the test address.

import type { Stage09View, TestAccount } from '../../stages/validation/records'
import type { Result } from '../result'
import type { TestingOverrides } from './testing-policy'

export const Stage09Channels = {
  state: 'stage09:state',
  start: 'stage09:start',
  cancel: 'stage09:cancel',
  approve: 'stage09:approve',
  screenshot: 'stage09:screenshot',
  downloadReport: 'stage09:download-report',
  reveal: 'stage09:reveal',
  setAutoFix: 'stage09:set-auto-fix',
  stopAutoFix: 'stage09:stop-auto-fix',
  fix: 'stage09:fix',
  ignore: 'stage09:ignore',
  setTestAccount: 'stage09:set-test-account',
  event: 'stage09:event',
} as const

export interface ValidationOptions {
  /** For this run only. */
  testing?: TestingOverrides | null
  /** A new plan, also where the features document is the same. */
  replan?: boolean
}

export interface WaiverTarget {
  kind: 'scenario' | 'requirement'
  id: string
}

export interface Stage09Requests {
  'stage09:state': (projectId: string, refresh?: boolean) => Result<Stage09View>
  'stage09:start': (projectId: string, options?: ValidationOptions) => Result<Stage09View>
  'stage09:cancel': (projectId: string) => Result<Stage09View>
  'stage09:approve': (projectId: string, note: string | null, mark: string) => Result<Stage09View>
  'stage09:screenshot': (projectId: string, key: string) => Result<string | null>
  'stage09:download-report': (projectId: string) => Result<string | null>
  'stage09:reveal': (projectId: string, what: 'report' | 'screenshots' | 'traces') => Result<null>
  'stage09:set-auto-fix': (projectId: string, enabled: boolean) => Result<Stage09View>
  'stage09:stop-auto-fix': (projectId: string) => Result<Stage09View>
  'stage09:fix': (projectId: string, answer?: string | null) => Result<Stage09View>
  'stage09:ignore': (projectId: string, target: WaiverTarget, note: string | null) => Result<Stage09View>
  'stage09:set-test-account': (projectId: string, account: TestAccount | null) => Result<Stage09View>
}

export interface Stage09Pushes {
  'stage09:event': (view: Stage09View) => void
}

// Stage 10, the release to production.

import type { Result } from '../result'

export const Stage10Channels = {
  state: 'stage10:state',
  saveSetup: 'stage10:save-setup',
  saveNotes: 'stage10:save-notes',
  draftNotes: 'stage10:draft-notes',
  deploy: 'stage10:deploy',
  redeploy: 'stage10:redeploy',
  retry: 'stage10:retry',
  rollback: 'stage10:rollback',
  cancel: 'stage10:cancel',
  schedule: 'stage10:schedule',
  cancelSchedule: 'stage10:cancel-schedule',
  runScheduled: 'stage10:run-scheduled',
  stepLog: 'stage10:step-log',
  openTest: 'stage10:open-test',
  openProduction: 'stage10:open-production',
  event: 'stage10:event',
} as const

type Stage10View = unknown

export interface Stage10Requests {
  'stage10:state': (projectId: string, refresh?: boolean) => Result<Stage10View>
  'stage10:save-setup': (projectId: string, setup: unknown) => Result<Stage10View>
  'stage10:save-notes': (projectId: string, notes: unknown) => Result<Stage10View>
  'stage10:draft-notes': (projectId: string) => Result<Stage10View>
  'stage10:deploy': (projectId: string, confirmation: string, options?: unknown) => Result<Stage10View>
  'stage10:redeploy': (projectId: string, confirmation: string, options?: unknown) => Result<Stage10View>
  'stage10:retry': (projectId: string) => Result<Stage10View>
  'stage10:rollback': (projectId: string) => Result<Stage10View>
  'stage10:cancel': (projectId: string) => Result<Stage10View>
  'stage10:schedule': (
    projectId: string,
    at: string,
    confirmation: string,
    options?: unknown,
  ) => Result<Stage10View>
  'stage10:cancel-schedule': (projectId: string) => Result<Stage10View>
  'stage10:run-scheduled': (projectId: string) => Result<Stage10View>
  'stage10:step-log': (projectId: string, key: string) => Result<string[]>
  'stage10:open-test': (projectId: string) => Result<unknown>
  'stage10:open-production': (projectId: string) => Result<unknown>
}

export interface Stage10Pushes {
  'stage10:event': (view: Stage10View) => void
}

// Stage 10, the release to production.

import type { DeployStepKey, ReleaseOptions } from '../../deploy/records'
import type { ProductionSetupInput, Stage10View, StepLine } from '../../stages/release/records'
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
  confirm: 'stage10:confirm',
  cancel: 'stage10:cancel',
  schedule: 'stage10:schedule',
  cancelSchedule: 'stage10:cancel-schedule',
  runScheduled: 'stage10:run-scheduled',
  stepLog: 'stage10:step-log',
  openTest: 'stage10:open-test',
  openProduction: 'stage10:open-production',
  event: 'stage10:event',
} as const

/** How long a release can be brought back. */
export const ROLLBACK_DAYS = 7

export interface NotesInput {
  version: string | null
  body: string
}

/** `mark` and `shown` name what was on the screen when the word was typed: nothing else goes out. */
export interface Stage10Requests {
  'stage10:state': (projectId: string, refresh?: boolean) => Result<Stage10View>
  'stage10:save-setup': (projectId: string, setup: ProductionSetupInput) => Result<Stage10View>
  'stage10:save-notes': (projectId: string, notes: NotesInput) => Result<Stage10View>
  'stage10:draft-notes': (projectId: string) => Result<Stage10View>
  'stage10:deploy': (
    projectId: string,
    confirmation: string,
    options: ReleaseOptions | null,
    mark: string,
  ) => Result<Stage10View>
  /** `shown` is the deployment that is live. */
  'stage10:redeploy': (
    projectId: string,
    confirmation: string,
    options: ReleaseOptions | null,
    shown: string,
  ) => Result<Stage10View>
  'stage10:retry': (projectId: string) => Result<Stage10View>
  /** `shown` is the deployment whose version the user was offered. */
  'stage10:rollback': (projectId: string, shown: string) => Result<Stage10View>
  /** `asks` stands for what a row of the checklist has told. */
  'stage10:confirm': (projectId: string, asks: string) => Result<Stage10View>
  'stage10:cancel': (projectId: string) => Result<Stage10View>
  'stage10:schedule': (
    projectId: string,
    at: string,
    confirmation: string,
    options: ReleaseOptions | null,
    mark: string,
  ) => Result<Stage10View>
  'stage10:cancel-schedule': (projectId: string) => Result<Stage10View>
  'stage10:run-scheduled': (projectId: string) => Result<Stage10View>
  'stage10:step-log': (projectId: string, key: DeployStepKey) => Result<StepLine[]>
  'stage10:open-test': (projectId: string) => Result<null>
  'stage10:open-production': (projectId: string) => Result<null>
}

export interface Stage10Pushes {
  'stage10:event': (view: Stage10View) => void
}

// Stage 10, the release to production.

import type { DeployStepKey, ReleaseOptions, StepLine } from '../../deploy/records'
import type { ProductionSetupInput, Stage10View } from '../../stages/release/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

/** `mark` and `shown` name what was on the screen when the word was typed: nothing else goes out. */
export const Stage10Channels = channels('stage10:', {
  state: ask<(projectId: string, refresh?: boolean) => Result<Stage10View>>(),
  saveSetup: ask<(projectId: string, setup: ProductionSetupInput) => Result<Stage10View>>(),
  saveNotes: ask<(projectId: string, notes: NotesInput) => Result<Stage10View>>(),
  draftNotes: ask<(projectId: string) => Result<Stage10View>>(),
  deploy:
    ask<
      (
        projectId: string,
        confirmation: string,
        options: ReleaseOptions | null,
        mark: string,
      ) => Result<Stage10View>
    >(),
  /** `shown` is the deployment that is live. */
  redeploy:
    ask<
      (
        projectId: string,
        confirmation: string,
        options: ReleaseOptions | null,
        shown: string,
      ) => Result<Stage10View>
    >(),
  retry: ask<(projectId: string) => Result<Stage10View>>(),
  /** `shown` is the deployment whose version the user was offered. */
  rollback: ask<(projectId: string, shown: string) => Result<Stage10View>>(),
  /** `asks` stands for what a row of the checklist has told. */
  confirm: ask<(projectId: string, asks: string) => Result<Stage10View>>(),
  cancel: ask<(projectId: string) => Result<Stage10View>>(),
  schedule:
    ask<
      (
        projectId: string,
        at: string,
        confirmation: string,
        options: ReleaseOptions | null,
        mark: string,
      ) => Result<Stage10View>
    >(),
  cancelSchedule: ask<(projectId: string) => Result<Stage10View>>(),
  runScheduled: ask<(projectId: string) => Result<Stage10View>>(),
  stepLog: ask<(projectId: string, key: DeployStepKey) => Result<StepLine[]>>(),
  openTest: ask<(projectId: string) => Result<null>>(),
  openProduction: ask<(projectId: string) => Result<null>>(),
  event: news<(view: Stage10View) => void>(),
})

/** How long a release can be brought back. */
export const ROLLBACK_DAYS = 7

export interface NotesInput {
  version: string | null
  body: string
}

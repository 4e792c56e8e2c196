// Stage 10, the release to production.

import type { DeployStepKey, ReleaseOptions, StepLine } from '../../deploy/records'
import type { ProductionSetupInput, Stage10View } from '../../stages/release/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

/**
 * Whoever releases types a word to confirm it. `mark` and `shown` name what was on the screen at that moment, so that
 * nothing newer goes out.
 */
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
  /** Confirms what a row of the checklist warns of. `asks` stands for what it said, so that nothing newer is confirmed. */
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

/** For so many days after a release, the version before it can be brought back. */
export const ROLLBACK_DAYS = 7

export interface NotesInput {
  version: string | null
  body: string
}

// Starts a validation in the background, and ends its run properly when it fails or is stopped.

import type { TestingOverrides } from '../../../core/bridge/testing-policy'
import type { Result } from '../../../core/result'
import { isStageDone, queuedToClaim } from '../../../pipeline'
import { testingPolicy } from '../../checks'
import { claim, type Drive } from '../../common/drive'
import { newestRun, workNow } from '../../common/record'
import { CANCELED_BY_USER, closeFailedRun } from '../../common/runs'
import { type Job, start } from '../../common/work'
import { BrowserMissing } from '../browser/browser'
import type { Stage09Memory } from '../memory'
import { emptyRunFields } from '../record/fold'
import { noAddress } from '../record/phase'
import { readTarget } from '../record/target'
import type { Stage09View } from '../records'
import { log, store } from '../store'
import { type RunOutcome, runHooks } from './hooks'
import { validate } from './validate'

interface RunOptions {
  begunBy?: 'user' | 'autopilot'
  /**
   * False when it begins by itself. Then it fails silently if it couldn't even claim the run, as when somebody else was
   * quicker.
   */
  isAsked?: boolean
  /** Test settings for this run alone. */
  override?: TestingOverrides | null
  /** Makes a new plan, even if the features document hasn't changed. */
  replan?: boolean
}

/** Answers the view at once, which shows the validation at work. */
export function drive(record: Stage09Memory, options: RunOptions = {}): Result<Stage09View> {
  const { begunBy = 'user', isAsked = true, replan = false } = options
  const { onBegin, onEnded } = runHooks()
  let outcome: RunOutcome = 'stopped'
  let drive: Drive | null = null
  let isBrowserMissing = false
  record.begunBy = begunBy
  if (isAsked) onBegin(record, begunBy)

  const work = { ...workNow('Starting…'), scenario: null }
  return start(store, record, work, {
    async run(job) {
      try {
        drive = await takeRun(record, job, options)
        await validate(record, drive, replan)
        outcome = 'validated'
      } catch (error) {
        isBrowserMissing = error instanceof BrowserMissing
        throw error
      }
    },
    async failed({ stopped, lost, ...failure }) {
      if (!stopped && (isAsked || drive)) record.error = failure
      for (const row of record.scenarios) {
        if (row.status === 'running') row.status = 'queued'
      }
      if (!stopped) outcome = 'failed'
      // When the run is lost, another computer has it now, or somebody has canceled it: there is nothing more to write.
      if (!drive || lost) return
      if (stopped) {
        log(record, drive.run, { type: 'canceled' })
        await closeFailedRun(store, record, drive.run, CANCELED_BY_USER)
      } else {
        await closeFailedRun(store, record, drive.run, {
          ...failure,
          code: isBrowserMissing ? 'tool_missing' : 'validation_failed',
        })
      }
    },
    ended: () => onEnded(record, outcome),
  })
}

/** Claims the run that waits, or a new one, and empties the record's fields of the run before. */
async function takeRun(record: Stage09Memory, job: Job, { override = null }: RunOptions): Promise<Drive> {
  await readTarget(record)
  if (!record.target.url) throw new Error(noAddress(record))
  // Once there is a plan, only a run counts that was queued after the stage has last read its runs.
  const knownRun = newestRun(record)
  const hasPlan = record.plan !== null
  const drive = await claim(
    record,
    job,
    newest => queuedToClaim(newest, knownRun, hasPlan) !== null,
    override ? { testing: override } : {},
  )
  // When an approved stage runs again, its approval is gone and it gets a new branch: both are read anew.
  if (isStageDone(record.stage)) await store.refresh(record)
  Object.assign(record, emptyRunFields())
  record.override = override
  record.policy = testingPolicy(record.project.id, override)
  return drive
}

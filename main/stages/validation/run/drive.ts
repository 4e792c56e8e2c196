// A validation, from the live test address to a verdict on every requirement.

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
import { ofNoRun } from '../record/fold'
import { noAddress } from '../record/phase'
import { readTarget } from '../record/target'
import type { Stage09View } from '../records'
import { log, store } from '../store'
import { aroundRun, type RunOutcome } from './later'
import { validate } from './validate'

interface RunOptions {
  begunBy?: 'user' | 'autopilot'
  /** Nobody has asked for it: it fails in silence when somebody else is quicker, or allowed to. */
  isAsked?: boolean
  /** For this run alone. */
  override?: TestingOverrides | null
  /** A new plan, also where the features document is the same. */
  replan?: boolean
}

/** Goes on by itself: the answer shows it at work already. */
export function drive(record: Stage09Memory, options: RunOptions = {}): Result<Stage09View> {
  const { begunBy = 'user', isAsked = true, replan = false } = options
  const { begins, ended } = aroundRun()
  let outcome: RunOutcome = 'stopped'
  let drive: Drive | null = null
  let isMissing = false
  record.begunBy = begunBy
  if (isAsked) begins(record, begunBy)
  const work = { ...workNow('Starting…'), scenario: null }
  return start(store, record, work, {
    async run(job) {
      try {
        drive = await takeRun(record, job, options)
        await validate(record, drive, replan)
        outcome = 'validated'
      } catch (error) {
        isMissing = error instanceof BrowserMissing
        throw error
      }
    },
    async failed({ stopped, lost, ...failure }) {
      if (!stopped && (isAsked || drive)) record.error = failure
      for (const row of record.scenarios) {
        if (row.status === 'running') row.status = 'queued'
      }
      if (!stopped) outcome = 'failed'
      if (!drive || lost) return
      if (stopped) {
        log(record, drive.run, { type: 'canceled' })
        await closeFailedRun(store, record, drive.run, CANCELED_BY_USER)
      } else {
        await closeFailedRun(store, record, drive.run, {
          ...failure,
          code: isMissing ? 'tool_missing' : 'validation_failed',
        })
      }
    },
    ended: () => ended(record, outcome),
  })
}

/** The one that waits, or a new one. Whatever is known of an earlier one makes room for it. */
async function takeRun(record: Stage09Memory, job: Job, { override = null }: RunOptions): Promise<Drive> {
  await readTarget(record)
  if (!record.target.url) throw new Error(noAddress(record))
  const known = newestRun(record)
  const hasPlan = record.plan !== null
  const drive = await claim(
    record,
    job,
    newest => queuedToClaim(newest, known, hasPlan) !== null,
    override ? { testing: override } : {},
  )
  // An approved stage that runs again isn't approved any more, and its branch is a new one.
  if (isStageDone(record.stage)) await store.refresh(record)
  Object.assign(record, ofNoRun(), { override, policy: testingPolicy(record.project.id, override) })
  return drive
}

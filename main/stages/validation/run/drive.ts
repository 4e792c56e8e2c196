// A validation, from the live test address to a verdict on every requirement.

import type { TestingOverrides } from '../../../core/bridge/testing-policy'
import type { Result } from '../../../core/result'
import { workNow } from '../../common/record'
import { type Job, start } from '../../common/work'
import type { Stage09Memory } from '../memory'
import type { Stage09View } from '../records'
import { store } from '../store'
import { aroundRun, type RunOutcome } from './later'

export interface RunOptions {
  begunBy?: 'user' | 'autopilot'
  /** Nobody has asked for it: it fails in silence when somebody else is quicker, or allowed to. */
  isAsked?: boolean
  /** For this run alone. */
  override?: TestingOverrides | null
  /** A new plan, also where the features document is the same. */
  replan?: boolean
}

/** Goes on by itself: the answer shows it at work already. */
export function drive(r: Stage09Memory, options: RunOptions = {}): Result<Stage09View> {
  const { begunBy = 'user', isAsked = true } = options
  const { begins, ended } = aroundRun()
  let outcome: RunOutcome = 'stopped'
  r.begunBy = begunBy
  if (isAsked) begins(r, begunBy)
  return start(
    store,
    r,
    { ...workNow('Starting…'), scenario: null },
    {
      async run(job) {
        await validate(r, job, options)
        outcome = 'validated'
      },
      async failed({ message, stopped }) {
        if (stopped) return
        outcome = 'failed'
        r.error = message
      },
      ended: () => ended(r, outcome),
    },
  )
}

async function validate(_r: Stage09Memory, _job: Job, _options: RunOptions): Promise<void> {
  throw new Error('Validations can’t run yet.')
}

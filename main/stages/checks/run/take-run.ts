// Claims the run that a pass works in, which is one go over the queue of checks and fixes: the newest run, if it can go on, or else a new
// one with all checks.

import { isDeepStrictEqual } from 'node:util'
import { isClosedRun } from '../../../../common/runs'
import { isStageDone } from '../../../pipeline'
import { patchRun } from '../../../session'
import type { Run } from '../../../session/records'
import { claim, type Drive } from '../../common/drive'
import { elsewhereOf, newestRun } from '../../common/record'
import { runsOf } from '../../common/store-loading'
import type { Job } from '../../common/work'
import type { Stage07Memory } from '../memory'
import { testingPolicy } from '../policy/policy'
import { newRow } from '../rows'
import { log, store } from '../store'
import { suiteFor } from '../suite'

interface TakenRun {
  drive: Drive
  /** Whether the run was only just begun, and has no checks yet. */
  isNew: boolean
}

export async function takeRun(record: Stage07Memory, job: Job): Promise<TakenRun> {
  const runToContinue = await findRunToContinue(record, job)

  // The service only lets a run be claimed that is under way.
  if (runToContinue?.status === 'needs_review') await patchRun(runToContinue.id, { status: 'running' })
  // Settings that the user has chosen for this run alone. They go along with a new run.
  const testing = record.nextOverride
  const takes = ({ id, status }: Run) => (runToContinue ? id === runToContinue.id : status === 'queued')
  const params = { checks: suiteFor(record.stage).map(({ key }) => key), ...(testing && { testing }) }
  const drive = await claim(record, job, takes, params).catch(async error => {
    // When two people begin at once, the second one sees the other's computer at work. That is no failure.
    const runs = await runsOf(record.project, record.stage)
    if (runs.ok && elsewhereOf({ runs: runs.data })) job.lose()
    throw error
  })
  // An approved stage that runs again isn't approved any more, and gets a new branch.
  if (isStageDone(record.stage)) await store.refresh(record)

  const isNew = drive.run.id !== runToContinue?.id
  if (isNew) beginAnew(record)
  // From here on, time counts as worked again: the run may have waited for people for days.
  log(record, drive.run, { type: 'round' })
  const effective = testingPolicy(record.project.id, record.override)
  if (!isDeepStrictEqual(effective, record.testedWith)) {
    log(record, drive.run, { type: 'policy', override: record.override, effective })
  }
  record.policy = effective
  return { drive, isNew }
}

/** Null: a new run is needed. Throws when the user wants to go on, and there is nothing to go on with. */
async function findRunToContinue(record: Stage07Memory, job: Job): Promise<Run | null> {
  const shownRun = newestRun(record)
  const asksForNew = record.queue[0]?.kind === 'new-run'
  const runs = asksForNew ? null : await runsOf(record.project, record.stage)
  const newest = (runs?.ok ? runs.data.at(-1) : shownRun) ?? null
  if (!asksForNew && (!newest || newest.status === 'canceled')) {
    throw new Error('There is no run to continue. Run the checks first.')
  }
  const runToContinue = !asksForNew && !isClosedRun(newest) ? newest : null
  // The user has asked for something in the run that was on the screen. A newer one is somebody else's.
  if (runToContinue && runToContinue.id !== shownRun?.id) job.lose()
  job.signal.throwIfAborted()
  return runToContinue
}

function beginAnew(record: Stage07Memory): void {
  record.defs = suiteFor(record.stage)
  record.checks = record.defs.map(def => newRow(def, record))
  record.override = record.nextOverride
  record.nextOverride = null
  record.testedWith = null
  record.events = []
  record.fixes = new Map()
  record.leftFiles = []
  record.carry = new Map()
  record.reviewCarry = null
}

// The run that a pass works in: the newest one, as long as it can go on, or a new one with the whole suite.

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
import { type LeftFilesReader, leftFilesReader } from './fix'

interface Taken {
  drive: Drive
  /** The run has no checks yet. */
  isNew: boolean
  /** By the run before. */
  left: LeftFilesReader
}

export async function takeRun(record: Stage07Memory, job: Job): Promise<Taken> {
  const known = newestRun(record)
  const asksForNew = record.queue[0]?.kind === 'new-run'
  const runs = asksForNew ? null : await runsOf(record.project, record.stage)
  const newest = (runs?.ok ? runs.data.at(-1) : known) ?? null
  if (!asksForNew && (!newest || newest.status === 'canceled')) {
    throw new Error('There is no run to continue. Run the checks first.')
  }
  const goesOn = !asksForNew && !isClosedRun(newest) ? newest : null
  // What was asked for belongs to the run that the user has seen.
  if (goesOn && goesOn.id !== known?.id) job.lose()
  job.signal.throwIfAborted()

  // Only a run that is under way can be worked on.
  if (goesOn?.status === 'needs_review') await patchRun(goesOn.id, { status: 'running' })
  const testing = record.nextOverride
  const takes = ({ id, status }: Run) => (goesOn ? id === goesOn.id : status === 'queued')
  const params = { checks: suiteFor(record.stage).map(({ key }) => key), ...(testing && { testing }) }
  const drive = await claim(record, job, takes, params).catch(async error => {
    // Two people have begun at once: whoever comes second sees the other one at work, and nothing has failed.
    const now = await runsOf(record.project, record.stage)
    if (now.ok && elsewhereOf({ runs: now.data })) job.lose()
    throw error
  })
  // An approved stage that runs again isn't approved any more, and its branch is a new one.
  if (isStageDone(record.stage)) await store.refresh(record)
  const isNew = drive.run.id !== goesOn?.id
  const left = leftFilesReader(record)
  if (isNew) beginAnew(record)
  log(record, drive.run, { type: 'round' })
  const effective = testingPolicy(record.project.id, record.override)
  if (!isDeepStrictEqual(effective, record.testedWith)) {
    log(record, drive.run, { type: 'policy', override: record.override, effective })
  }
  record.policy = effective
  return { drive, isNew, left }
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
  record.carriedDismissals = new Map()
  record.reviewCarry = null
}

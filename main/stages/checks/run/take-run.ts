// The run that a pass works in: the newest one, as long as it can go on, or a new one with the whole suite.

import { isDeepStrictEqual } from 'node:util'
import { isClosedRun } from '../../../../common/runs'
import { isStageDone } from '../../../pipeline'
import { patchRun } from '../../../session'
import type { Run } from '../../../session/records'
import { claim, type Drive } from '../../common/drive'
import { elsewhereOf, newestRun } from '../../common/record'
import { runsOf } from '../../common/store'
import type { Job } from '../../common/work'
import type { Stage07Memory } from '../memory'
import { testingPolicy } from '../policy/policy'
import { newRow } from '../rows'
import { log, store } from '../store'
import { suiteFor } from '../suite'
import { type LeftBehind, leftBehind } from './fix'

interface Taken {
  drive: Drive
  /** The run has no checks yet. */
  isNew: boolean
  /** By the run before. */
  left: LeftBehind
}

export async function takeRun(r: Stage07Memory, job: Job): Promise<Taken> {
  const known = newestRun(r)
  const asksForNew = r.queue[0]?.kind === 'new-run'
  const runs = asksForNew ? null : await runsOf(r.project, r.stage)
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
  const testing = r.nextOverride
  const takes = ({ id, status }: Run) => (goesOn ? id === goesOn.id : status === 'queued')
  const params = { checks: suiteFor(r.stage).map(({ key }) => key), ...(testing && { testing }) }
  const drive = await claim(r, job, takes, params).catch(async error => {
    // Two people have begun at once: whoever comes second sees the other one at work, and nothing has failed.
    const now = await runsOf(r.project, r.stage)
    if (now.ok && elsewhereOf({ runs: now.data })) job.lose()
    throw error
  })
  // An approved stage that runs again isn't approved any more, and its branch is a new one.
  if (isStageDone(r.stage)) await store.refresh(r)
  const isNew = drive.run.id !== goesOn?.id
  const left = leftBehind(r)
  if (isNew) beginAnew(r)
  log(r, drive.run, { type: 'round' })
  const effective = testingPolicy(r.project.id, r.override)
  if (!isDeepStrictEqual(effective, r.testedWith)) {
    log(r, drive.run, { type: 'policy', override: r.override, effective })
  }
  r.policy = effective
  return { drive, isNew, left }
}

function beginAnew(r: Stage07Memory): void {
  r.defs = suiteFor(r.stage)
  r.checks = r.defs.map(def => newRow(def, r))
  r.override = r.nextOverride
  r.nextOverride = null
  r.testedWith = null
  r.events = []
  r.fixes = new Map()
  r.left = []
  r.carry = new Map()
  r.reviewCarry = null
}

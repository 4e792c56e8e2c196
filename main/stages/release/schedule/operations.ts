// A release for later: the user confirms one version now, and this computer releases it at its time.

import { randomUUID } from 'node:crypto'
import { fail, type Result } from '../../../core/result'
import type { ReleaseOptions } from '../../../deploy/records'
import { activeUser } from '../../../session'
import { newestRun } from '../../common/record'
import { refusedDeployer } from '../../common/reviewers'
import type { Stage10Memory } from '../memory'
import { blocked, confirmed, isAnother, optionsOf, refuse } from '../operations/control'
import { eventChunk } from '../record/log'
import type { ReleaseSchedule, Stage10Event, Stage10View } from '../records'
import { store } from '../store'
import { begin, mayGoOut, RUNNING } from './begin'
import { watchSchedules } from './clock'
import { dropSchedule, keepSchedule } from './file'

const SOONEST_MS = 15_000
const LATEST_MS = 30 * 86_400_000

type Answer = Promise<Result<Stage10View>>

/** `mark` stands for the version that was shown when the word was typed. */
export async function schedule(
  projectId: string,
  at: unknown,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
): Answer {
  const word = confirmed(confirmation)
  if (!word.ok) return word
  const time = typeof at === 'string' ? Date.parse(at) : Number.NaN
  if (Number.isNaN(time)) return fail('validation_failed', 'Pick a date and time.')
  const ahead = time - Date.now()
  if (ahead < SOONEST_MS) return fail('validation_failed', 'Pick a time in the future.')
  if (ahead > LATEST_MS) return fail('validation_failed', 'Schedule it within the next 30 days.')
  return store.use(
    projectId,
    async record => {
      // At its time, nobody would be there to hear that they may not.
      const refused = refuse(record, RUNNING) ?? (await blocked(record)) ?? (await refusedDeployer())
      if (refused) return refused
      const other = isAnother(record, mark)
      if (other) return other
      if (!record.image) return fail('invalid_state', 'No image passed the test environment.')
      const { version } = record.image
      const planned: ReleaseSchedule = {
        id: randomUUID(),
        projectId,
        at: new Date(time).toISOString(),
        version,
        options: optionsOf(record, options),
        createdAt: new Date().toISOString(),
        by: activeUser(),
        workspaceId: record.workspaceId,
      }
      keepSchedule(record, planned)
      watchSchedules()
      tell(record, { type: 'schedule', id: planned.id, at: planned.at, version, options: planned.options })
      store.emit(record)
      return store.reply(record)
    },
    { reload: true },
  )
}

export const cancelSchedule = (projectId: string): Answer =>
  store.use(projectId, record => {
    const { schedule: planned } = record
    if (!planned) return fail('not_found', 'Nothing is scheduled.')
    dropSchedule(record)
    tell(record, { type: 'schedule-canceled', id: planned.id, at: planned.at })
    store.emit(record)
    return store.reply(record)
  })

/** At once, before its time or after it was missed. */
export const runScheduled = (projectId: string): Answer =>
  store.use(
    projectId,
    async record => {
      const { schedule: planned } = record
      if (!planned) return fail('not_found', 'Nothing is scheduled.')
      if (planned.by !== activeUser()) {
        const message = 'Somebody else has scheduled it on this computer: cancel that, then deploy.'
        return fail('forbidden', message)
      }
      const refused = refuse(record, RUNNING) ?? (await mayGoOut(record, planned))
      return refused ?? begin(record, planned)
    },
    { reload: true },
  )

function tell(record: Stage10Memory, event: Stage10Event): void {
  const run = newestRun(record)
  if (run) store.log(record, run, [eventChunk(event)])
}

// Schedules a release: the user confirms a version now, and this computer releases it at the chosen time.

import { randomUUID } from 'node:crypto'
import { fail, type Result } from '../../../core/result'
import type { ReleaseOptions } from '../../../deploy/records'
import { activeUser } from '../../../session'
import { newestRun } from '../../common/record'
import { refusedDeployer } from '../../common/reviewers'
import type { Stage10Memory } from '../memory'
import { optionsOf, refuse, refuseAnother, refuseBlocked, requireWord } from '../operations/control'
import { eventChunk } from '../record/log'
import type { ReleaseSchedule, Stage10Event, Stage10View } from '../records'
import { store } from '../store'
import { beginScheduled, RUNNING, refuseScheduled } from './begin'
import { watchSchedules } from './clock'
import { dropSchedule, keepSchedule } from './file'

/** From now on, a release can be scheduled for no earlier and no later than that. */
const SOONEST_MS = 15_000
const LATEST_MS = 30 * 86_400_000

type Answer = Promise<Result<Stage10View>>

/** `at` is a time as text, as "2026-01-08T12:00:00Z". `mark` stands for the version that the user was shown. */
export async function schedule(
  projectId: string,
  at: unknown,
  confirmation: unknown,
  options: ReleaseOptions | null | undefined,
  mark: unknown,
): Answer {
  const word = requireWord(confirmation)
  if (!word.ok) return word
  const time = typeof at === 'string' ? Date.parse(at) : Number.NaN
  if (Number.isNaN(time)) return fail('validation_failed', 'Pick a date and time.')
  const ahead = time - Date.now()
  if (ahead < SOONEST_MS) return fail('validation_failed', 'Pick a time in the future.')
  if (ahead > LATEST_MS) return fail('validation_failed', 'Schedule it within the next 30 days.')

  return store.use(
    projectId,
    async record => {
      // All that could refuse the release is asked now already: at its time, nobody may be there to hear of it.
      const refused = refuse(record, RUNNING) ?? (await refuseBlocked(record)) ?? (await refusedDeployer())
      if (refused) return refused
      const outdated = refuseAnother(record, mark)
      if (outdated) return outdated
      if (!record.image) return fail('invalid_state', 'No image passed the test environment.')
      const { version } = record.image

      const newSchedule: ReleaseSchedule = {
        id: randomUUID(),
        projectId,
        at: new Date(time).toISOString(),
        version,
        options: optionsOf(record, options),
        createdAt: new Date().toISOString(),
        by: activeUser(),
        workspaceId: record.workspaceId,
      }
      keepSchedule(record, newSchedule)
      watchSchedules()
      logEvent(record, {
        type: 'schedule',
        id: newSchedule.id,
        at: newSchedule.at,
        version,
        options: newSchedule.options,
      })
      store.emit(record)
      return store.reply(record)
    },
    { reload: true },
  )
}

export const cancelSchedule = (projectId: string): Answer =>
  store.use(projectId, record => {
    const { schedule: waitingSchedule } = record
    if (!waitingSchedule) return fail('not_found', 'Nothing is scheduled.')
    dropSchedule(record)
    logEvent(record, { type: 'schedule-canceled', id: waitingSchedule.id, at: waitingSchedule.at })
    store.emit(record)
    return store.reply(record)
  })

/** Begins the scheduled release at once: before its time, or after it was missed. */
export const runScheduled = (projectId: string): Answer =>
  store.use(
    projectId,
    async record => {
      const { schedule: waitingSchedule } = record
      if (!waitingSchedule) return fail('not_found', 'Nothing is scheduled.')
      if (waitingSchedule.by !== activeUser()) {
        const message = 'Somebody else has scheduled it on this computer: cancel that, then deploy.'
        return fail('forbidden', message)
      }
      const refused = refuse(record, RUNNING) ?? (await refuseScheduled(record, waitingSchedule))
      return refused ?? beginScheduled(record, waitingSchedule)
    },
    { reload: true },
  )

/** Writes an event into the stage's newest run, if there is one. */
function logEvent(record: Stage10Memory, event: Stage10Event): void {
  const run = newestRun(record)
  if (run) store.log(record, run, [eventChunk(event)])
}

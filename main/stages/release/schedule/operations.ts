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
    async r => {
      // At its time, nobody would be there to hear that they may not.
      const refused = refuse(r, RUNNING) ?? (await blocked(r)) ?? (await refusedDeployer())
      if (refused) return refused
      const other = isAnother(r, mark)
      if (other) return other
      if (!r.image) return fail('invalid_state', 'No image passed the test environment.')
      const { version } = r.image
      const planned: ReleaseSchedule = {
        id: randomUUID(),
        projectId,
        at: new Date(time).toISOString(),
        version,
        options: optionsOf(r, options),
        createdAt: new Date().toISOString(),
        by: activeUser(),
        workspaceId: r.workspaceId,
      }
      keepSchedule(r, planned)
      watchSchedules()
      tell(r, { type: 'schedule', id: planned.id, at: planned.at, version, options: planned.options })
      store.emit(r)
      return store.reply(r)
    },
    true,
  )
}

export const cancelSchedule = (projectId: string): Answer =>
  store.use(projectId, r => {
    const { schedule: planned } = r
    if (!planned) return fail('not_found', 'Nothing is scheduled.')
    dropSchedule(r)
    tell(r, { type: 'schedule-canceled', id: planned.id, at: planned.at })
    store.emit(r)
    return store.reply(r)
  })

/** At once, before its time or after it was missed. */
export const runScheduled = (projectId: string): Answer =>
  store.use(
    projectId,
    async r => {
      const { schedule: planned } = r
      if (!planned) return fail('not_found', 'Nothing is scheduled.')
      if (planned.by !== activeUser()) {
        const message = 'Somebody else has scheduled it on this computer: cancel that, then deploy.'
        return fail('forbidden', message)
      }
      const refused = refuse(r, RUNNING) ?? (await mayGoOut(r, planned))
      return refused ?? begin(r, planned)
    },
    true,
  )

function tell(r: Stage10Memory, event: Stage10Event): void {
  const run = newestRun(r)
  if (run) store.log(r, run, [eventChunk(event)])
}

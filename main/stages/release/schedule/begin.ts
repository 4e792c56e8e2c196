// Begins a scheduled release, if it is still the version that the user has confirmed.

import { about, fail, ok, type Result } from '../../../core/result'
import { drive } from '../drive/drive'
import { BY_TYPING } from '../drive/ends'
import type { Stage10Memory } from '../memory'
import { refuse, refuseBlocked } from '../operations/control'
import { liveVersion } from '../record/versions'
import type { ReleaseSchedule, Stage10View } from '../records'
import { store } from '../store'
import { dropSchedule } from './file'

/** What people read who schedule or begin a release while another one goes on. */
export const RUNNING = 'A deployment is running.'

/** Why a scheduled release can't begin. Null: it can. The version is compared twice, since another may pass while the checks are made. */
export const refuseScheduled = async (
  record: Stage10Memory,
  planned: ReleaseSchedule,
): Promise<Result<never> | null> =>
  whyOutdated(record, planned) ?? (await refuseBlocked(record)) ?? whyOutdated(record, planned)

/** Refuses when another version has passed the test since, or this one is live already. */
function whyOutdated(record: Stage10Memory, { version }: ReleaseSchedule): Result<never> | null {
  if (record.image && record.image.version !== version) {
    const message = `${version} was scheduled, and ${record.image.version} has passed the test environment since. Look at it, then deploy.`
    return fail('conflict', message)
  }
  return liveVersion(record) === version ? fail('conflict', `${version} is in production already.`) : null
}

export function beginScheduled(record: Stage10Memory, { id, options }: ReleaseSchedule): Result<Stage10View> {
  // While the checks were made, somebody may have canceled it or scheduled another one.
  if (record.schedule?.id !== id) return fail('not_found', 'Nothing is scheduled.')
  const refused = refuse(record, RUNNING)
  if (refused) return refused
  dropSchedule(record)
  // The user has typed the word that confirms a release when they scheduled it.
  return drive(record, 'deploy', { options, confirmed: BY_TYPING })
}

/**
 * Begins a release whose time has come. If that isn't possible, the schedule is dropped, and the answer says why. While another release
 * goes on or the services can't be asked, it stays scheduled, and the answer is null.
 */
export async function beginAtItsTime(planned: ReleaseSchedule): Promise<string | null> {
  const answer = await store.use(
    planned.projectId,
    async record => {
      const isWaiting = () => record.schedule?.id === planned.id && !refuse(record)
      if (!isWaiting()) return ok(null)
      const refused = await refuseScheduled(record, planned)
      if (!isWaiting()) return ok(null)
      if (!refused || refused.ok) {
        beginScheduled(record, planned)
        return ok(null)
      }
      dropSchedule(record)
      const { error } = refused
      const time = planned.at.slice(0, 16).replace('T', ' ')
      record.error = about(error, `The deployment scheduled for ${time} UTC didn’t start: ${error.message}`)
      store.emit(record)
      return ok(record.error.message)
    },
    { reload: true },
  )
  return answer.ok ? answer.data : null
}

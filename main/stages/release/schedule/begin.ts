// Begins a scheduled release, as long as it is still the one that the user has confirmed.

import { about, fail, ok, type Result } from '../../../core/result'
import { drive } from '../drive/drive'
import { BY_TYPING } from '../drive/ends'
import type { Stage10Memory } from '../memory'
import { blocked, refuse } from '../operations/control'
import { liveVersion } from '../record/versions'
import type { ReleaseSchedule, Stage10View } from '../records'
import { store } from '../store'
import { dropSchedule } from './file'

export const RUNNING = 'A deployment is running.'

/** Null when it may. What is tested and what is live may change while the checks are made. */
export const mayGoOut = async (
  record: Stage10Memory,
  planned: ReleaseSchedule,
): Promise<Result<never> | null> =>
  whyOutdated(record, planned) ?? (await blocked(record)) ?? whyOutdated(record, planned)

function whyOutdated(record: Stage10Memory, { version }: ReleaseSchedule): Result<never> | null {
  if (record.image && record.image.version !== version) {
    const message = `${version} was scheduled, and ${record.image.version} has passed the test environment since. Look at it, then deploy.`
    return fail('conflict', message)
  }
  return liveVersion(record) === version ? fail('conflict', `${version} is in production already.`) : null
}

export function begin(record: Stage10Memory, { id, options }: ReleaseSchedule): Result<Stage10View> {
  // Looking whether the release may begin has taken a moment.
  if (record.schedule?.id !== id) return fail('not_found', 'Nothing is scheduled.')
  const refused = refuse(record, RUNNING)
  if (refused) return refused
  dropSchedule(record)
  return drive(record, 'deploy', { options, confirmed: BY_TYPING })
}

/**
 * At its time. Answers why it can't begin, and then it is over. While the services can't be asked, or another release goes on, it
 * stays.
 */
export async function beginNow(planned: ReleaseSchedule): Promise<string | null> {
  const answer = await store.use(
    planned.projectId,
    async record => {
      const isWaiting = () => record.schedule?.id === planned.id && !refuse(record)
      if (!isWaiting()) return ok(null)
      const refused = await mayGoOut(record, planned)
      if (!isWaiting()) return ok(null)
      if (!refused || refused.ok) {
        begin(record, planned)
        return ok(null)
      }
      dropSchedule(record)
      const { error } = refused
      const at = planned.at.slice(0, 16).replace('T', ' ')
      record.error = about(error, `The deployment scheduled for ${at} UTC didn’t start: ${error.message}`)
      store.emit(record)
      return ok(record.error.message)
    },
    { reload: true },
  )
  return answer.ok ? answer.data : null
}

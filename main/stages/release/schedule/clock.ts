// Starts scheduled releases at their time. When the time was missed, the user is told instead.

import { shell } from '../../../core/shell'
import { activeUser, inWorkspace } from '../../../session'
import type { ReleaseSchedule } from '../records'
import { store } from '../store'
import { watcher } from '../watch'
import { beginAtItsTime } from './begin'
import { allSchedules, forgetSchedule, isMissed } from './file'

/** Ids of the missed releases that the user was told of. */
const toldMissed = new Set<string>()

/**
 * Looks only at the releases of whoever is signed in. All others wait until their user is there. The watching ends once no release is
 * scheduled any more.
 */
export const { watch: watchSchedules, lookNow: lookAtSchedules } = watcher(
  'A scheduled release',
  async now => {
    const all = await allSchedules()
    for (const planned of all) {
      const { id, at, by, workspaceId } = planned
      if (Date.parse(at) > now || !by || by !== activeUser() || toldMissed.has(id)) continue
      await inWorkspace(workspaceId, () =>
        isMissed(planned, now) ? tellMissed(planned) : startScheduled(planned),
      )
    }
    return all.length > 0
  },
)

async function startScheduled(planned: ReleaseSchedule): Promise<void> {
  const problem = await beginAtItsTime(planned)
  if (problem) notify(planned, problem)
}

/** Tells the user that a release was missed. It waits until they decide, and the screen says so. */
async function tellMissed(planned: ReleaseSchedule): Promise<void> {
  const record = await store.recordOf(planned.projectId)
  if (!record.ok) {
    // The release's project was deleted: nobody could cancel it any more.
    if (record.error.code === 'not_found') forgetSchedule(planned.projectId)
    return
  }
  toldMissed.add(planned.id)
  store.emit(record.data)
  const { name } = record.data.project
  notify(planned, `The time for it has passed. Open ${name} to release it now, or to cancel it.`)
}

function notify({ version }: ReleaseSchedule, body: string): void {
  const { notices } = shell()
  if (notices.isSupported()) notices.create({ title: `${version} wasn’t released`, body }).show()
}

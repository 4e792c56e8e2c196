// The releases that wait for their time: they begin by themselves, or their user hears that it was missed.

import { shell } from '../../../core/shell'
import { activeUser, inWorkspace } from '../../../session'
import type { ReleaseSchedule } from '../records'
import { store } from '../store'
import { watcher } from '../watch'
import { beginNow } from './begin'
import { allSchedules, forgetSchedule, isMissed } from './file'

/** By their ids: the user has been told that they were missed. */
const missed = new Set<string>()

/** Those of whoever is signed in: everybody else's wait. */
export const { watch: watchSchedules, lookNow: lookAtSchedules } = watcher(
  'A scheduled release',
  async now => {
    const all = await allSchedules()
    for (const planned of all) {
      const { id, at, by, workspaceId } = planned
      if (Date.parse(at) > now || !by || by !== activeUser() || missed.has(id)) continue
      await inWorkspace(workspaceId, () => (isMissed(planned, now) ? tellMissed : start)(planned))
    }
    return all.length > 0
  },
)

async function start(planned: ReleaseSchedule): Promise<void> {
  const problem = await beginNow(planned)
  if (problem) notify(planned, problem)
}

/** A missed release waits until the user decides, and the screen says so from now on. */
async function tellMissed(planned: ReleaseSchedule): Promise<void> {
  const found = await store.recordOf(planned.projectId)
  if (!found.ok) {
    // The release's project was deleted: nobody could cancel it any more.
    if (found.error.code === 'not_found') forgetSchedule(planned.projectId)
    return
  }
  missed.add(planned.id)
  store.emit(found.data)
  const { name } = found.data.project
  notify(planned, `The time for it has passed. Open ${name} to release it now, or to cancel it.`)
}

function notify({ version }: ReleaseSchedule, body: string): void {
  const { notices } = shell()
  if (notices.isSupported()) notices.create({ title: `${version} wasn’t released`, body }).show()
}

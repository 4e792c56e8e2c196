// Looks at the clock for the releases that wait for their time, from the application's start on. A timer for the time itself would
// stand still while the computer sleeps, and go off late.

import { shell } from '../../../core/shell'
import { activeUser, inWorkspace } from '../../../session'
import type { ReleaseSchedule } from '../records'
import { store } from '../store'
import { beginNow } from './begin'
import { allSchedules, isMissed } from './file'

const LOOK_MS = 30_000

let timer: NodeJS.Timeout | null = null

/** Once, at start-up; and whenever there is a new one. */
export function watchSchedules(): void {
  timer ??= setInterval(() => void lookAtSchedules(), LOOK_MS).unref()
}

let isLooking = false
/** By their ids: the user has been told that they were missed. */
const missed = new Set<string>()

/** Those of whoever is signed in: everybody else's wait. */
export async function lookAtSchedules(now = Date.now()): Promise<void> {
  if (isLooking) return
  isLooking = true
  try {
    const all = await allSchedules()
    if (!all.length && timer) {
      clearInterval(timer)
      timer = null
    }
    for (const planned of all) {
      const { id, at, by, workspaceId } = planned
      if (Date.parse(at) > now || !by || by !== activeUser() || missed.has(id)) continue
      await inWorkspace(workspaceId, () => (isMissed(planned, now) ? tellMissed : start)(planned))
    }
  } catch (error) {
    console.error('[plovin] A scheduled release:', error)
  } finally {
    isLooking = false
  }
}

async function start(planned: ReleaseSchedule): Promise<void> {
  const problem = await beginNow(planned)
  if (problem) notify(planned, problem)
}

/** It waits until the user decides, and the screen says so from now on. */
async function tellMissed(planned: ReleaseSchedule): Promise<void> {
  const found = await store.recordOf(planned.projectId)
  if (!found.ok) return
  missed.add(planned.id)
  store.emit(found.data)
  const { name } = found.data.project
  notify(planned, `The time for it has passed. Open ${name} to release it now, or to cancel it.`)
}

function notify({ version }: ReleaseSchedule, body: string): void {
  const { notices } = shell()
  if (notices.isSupported()) notices.create({ title: `${version} wasn’t released`, body }).show()
}

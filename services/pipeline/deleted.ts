// Removes the logs and files of projects that were deleted long ago. They are most of an installation's data, and
// nobody can open them any more.

import { setImmediate as letOthersWork } from 'node:timers/promises'
import type { House } from '../house'
import { removeContent } from '../storage/contents'

/** Somebody may have deleted a project by mistake: for 30 days, all of it is still in the database. */
const KEPT_MS = 30 * 24 * 60 * 60_000
/** The first removal waits a minute: at its start, the server has more important things to do. */
const FIRST_MS = 60_000
const AGAIN_MS = 24 * 60 * 60_000
/** So few lines of a log are deleted at once that nobody else has to wait. */
const LINES_AT_ONCE = 2000

/** Removes what is old enough once a day, until the server ends. */
export function removeDeleted(house: House, end: AbortSignal): void {
  const remove = () => house.inBackground(removeOld(house, end))
  const timers = [setTimeout(remove, FIRST_MS), setInterval(remove, AGAIN_MS)]
  for (const timer of timers) timer.unref()
  end.addEventListener('abort', () => timers.forEach(clearTimeout))
}

export async function removeOld(house: House, end: AbortSignal): Promise<void> {
  const { db, now } = house
  const oldProjects = db
    .selectFrom('projects')
    .select('id')
    .where('deleted_at', '<', new Date(now().getTime() - KEPT_MS).toISOString())

  const files = await db
    .selectFrom('contents')
    .select('id')
    .where('id', 'in', versions =>
      versions
        .selectFrom('artifact_versions')
        .innerJoin('artifacts', 'artifacts.id', 'artifact_versions.artifact_id')
        .select('content_id')
        .where('artifacts.project_id', 'in', oldProjects),
    )
    .execute()
  for (const { id } of files) {
    if (end.aborted) return
    await removeContent(house, id)
  }

  const runs = await db
    .selectFrom('runs')
    .select(['id', 'log_lines'])
    .where('log_lines', '>', 0)
    .where('project_id', 'in', oldProjects)
    .execute()
  for (const run of runs) {
    for (let seq = 0; seq < run.log_lines && !end.aborted; seq += LINES_AT_ONCE) {
      await db
        .deleteFrom('run_logs')
        .where('run_id', '=', run.id)
        .where('seq', '<=', seq + LINES_AT_ONCE)
        .execute()
      await letOthersWork()
    }
    if (end.aborted) return
    await db.updateTable('runs').set({ log_lines: 0 }).where('id', '=', run.id).execute()
  }
}

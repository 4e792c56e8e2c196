// Keeps the scheduled release of a project in a file of this computer, so that it survives a restart.

import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { ReleaseSchedule } from '../records'

const FILE_NAME = 'schedule.json'

const fileOf = (projectId: string) =>
  settingsFile<ReleaseSchedule>(projectFile('stage10', projectId, FILE_NAME))

const Schedule = z.object({
  id: z.string(),
  projectId: z.string(),
  at: z.iso.datetime(),
  version: z.string(),
  options: z.object({
    postReleaseNotes: z.boolean().optional(),
    runFullValidation: z.boolean().optional(),
    keepOldContainer24h: z.boolean().optional(),
  }),
  createdAt: z.iso.datetime(),
  by: z.string().nullable(),
  workspaceId: z.string().nullable(),
}) satisfies z.ZodType<ReleaseSchedule>

/** Null: nothing is scheduled. */
export const readSchedule = (projectId: string): ReleaseSchedule | null =>
  Schedule.safeParse(fileOf(projectId).read()).data ?? null

/** The schedules of all projects, whoever has made them. */
export async function allSchedules(): Promise<ReleaseSchedule[]> {
  const ending = `.${FILE_NAME}`
  const names = await readdir(dirname(fileOf('').path())).catch(() => [])
  const projectIds = names.filter(name => name.endsWith(ending)).map(name => name.slice(0, -ending.length))
  return projectIds.map(readSchedule).filter(schedule => schedule !== null)
}

/** After so many milliseconds, nobody expects the release to begin by itself any more. */
const MISSED_MS = 2 * 60_000

/** Whether a release's time has passed without it, as when the computer was off. It doesn't begin by itself any more then. */
export const isMissed = ({ at }: Pick<ReleaseSchedule, 'at'>, now = Date.now()): boolean =>
  now - Date.parse(at) > MISSED_MS

/** Schedules a release in the place of an earlier one. Throws when the file can't be written. */
export function keepSchedule(record: Stage10Memory, schedule: ReleaseSchedule): void {
  fileOf(record.project.id).write(schedule)
  record.schedule = schedule
}

export const forgetSchedule = (projectId: string): void => fileOf(projectId).remove()

/** Called when the release was canceled or begins. */
export function dropSchedule(record: Stage10Memory): void {
  forgetSchedule(record.project.id)
  record.schedule = null
}

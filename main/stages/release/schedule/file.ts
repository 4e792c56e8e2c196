// The release that waits for its time, in a file of this computer: it outlives a restart.

import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { ReleaseSchedule } from '../records'

const ENDING = 'schedule.json'

const fileOf = (projectId: string) => settingsFile<ReleaseSchedule>(projectFile('stage10', projectId, ENDING))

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

/** Null: none waits. */
export const readSchedule = (projectId: string): ReleaseSchedule | null =>
  Schedule.safeParse(fileOf(projectId).read()).data ?? null

/** The schedules of all projects, whoever has made them. */
export async function allSchedules(): Promise<ReleaseSchedule[]> {
  const ending = `.${ENDING}`
  const names = await readdir(dirname(fileOf('').path())).catch(() => [])
  const own = names.filter(name => name.endsWith(ending)).map(name => name.slice(0, -ending.length))
  return own.map(readSchedule).filter(schedule => schedule !== null)
}

/** Later than this, nobody expects it any more. */
const LATEST_MS = 2 * 60_000

/** A missed release waits for its user. Until then it is about to begin. */
export const isMissed = ({ at }: Pick<ReleaseSchedule, 'at'>, now = Date.now()): boolean =>
  now - Date.parse(at) > LATEST_MS

/** In place of an earlier one. Throws when it can't be kept. */
export function keepSchedule(record: Stage10Memory, schedule: ReleaseSchedule): void {
  fileOf(record.project.id).write(schedule)
  record.schedule = schedule
}

export const forgetSchedule = (projectId: string): void => fileOf(projectId).remove()

/** The release was canceled, or it begins, by itself or by hand. */
export function dropSchedule(record: Stage10Memory): void {
  forgetSchedule(record.project.id)
  record.schedule = null
}

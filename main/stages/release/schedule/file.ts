// The release that waits for its time, in a file of this computer: it outlives a restart.

import { rmSync } from 'node:fs'
import { z } from 'zod'
import { ownFile, readOwnFile, writeOwnFile } from '../record/index-file'
import type { ReleaseSchedule } from '../records'

const FILE = 'schedule.json'

const Schedule = z.object({
  ...{ id: z.string(), at: z.iso.datetime(), version: z.string(), mark: z.string() },
  options: z.object({
    postReleaseNotes: z.boolean().optional(),
    runFullValidation: z.boolean().optional(),
    keepOldContainer24h: z.boolean().optional(),
  }),
  ...{ createdAt: z.iso.datetime(), by: z.string().nullable(), workspaceId: z.string().nullable() },
}) satisfies z.ZodType<ReleaseSchedule>

/** Null: none waits. */
export const readSchedule = async (projectId: string): Promise<ReleaseSchedule | null> =>
  Schedule.safeParse(await readOwnFile(projectId, FILE)).data ?? null

/** In place of an earlier one. Throws when it can't be kept. */
export const writeSchedule = (projectId: string, schedule: ReleaseSchedule): void =>
  writeOwnFile(projectId, FILE, schedule)

export const clearSchedule = (projectId: string): void => rmSync(ownFile(projectId, FILE), { force: true })

// The release that waits for its time, in a file of this computer: it outlives a restart.

import { rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { z } from 'zod'
import type { Stage10Memory } from '../memory'
import { ownFile, readOwnFile, writeOwnFile } from '../record/index-file'
import type { ReleaseSchedule } from '../records'

const FILE = 'schedule.json'

const Schedule = z.object({
  ...{ id: z.string(), projectId: z.string(), at: z.iso.datetime(), version: z.string() },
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

/** Of all projects, whoever has scheduled them. */
export async function allSchedules(): Promise<ReleaseSchedule[]> {
  const ending = `.${FILE}`
  const names = await readdir(dirname(ownFile('', FILE))).catch(() => [])
  const own = names.filter(name => name.endsWith(ending)).map(name => name.slice(0, -ending.length))
  return (await Promise.all(own.map(readSchedule))).filter(schedule => schedule !== null)
}

/** Later than this, nobody expects it any more. */
const LATEST_MS = 2 * 60_000

/** It waits for its user now. Until then it is about to begin. */
export const isMissed = ({ at }: Pick<ReleaseSchedule, 'at'>, now = Date.now()): boolean =>
  now - Date.parse(at) > LATEST_MS

/** In place of an earlier one. Throws when it can't be kept. */
export function keepSchedule(r: Stage10Memory, schedule: ReleaseSchedule): void {
  writeOwnFile(r.project.id, FILE, schedule)
  r.schedule = schedule
}

/** It was canceled, or the release begins, by itself or by hand. */
export function dropSchedule(r: Stage10Memory): void {
  rmSync(ownFile(r.project.id, FILE), { force: true })
  r.schedule = null
}

/**
 * The setup that was left by its own link to Integrations, where a service is connected that it needs. It is there again when the user
 * comes back. It may hold passwords, so it is kept in this window's memory alone.
 */
import { apiCacheScope } from '../../../ui/data'

/** What was typed, by project. Each user has their own in each workspace. */
const leftSetups = new Map<string, object>()
const keyOf = (projectId: string) => `${apiCacheScope()}.${projectId}`

export const leaveSetup = (projectId: string, edits: object) => leftSetups.set(keyOf(projectId), edits)
export const forgetSetup = (projectId: string) => leftSetups.delete(keyOf(projectId))
export const leftSetup = (projectId: string): object | null => leftSetups.get(keyOf(projectId)) ?? null

// Each user's last choice of a workspace, kept across restarts.

import { settingsFile } from '../../core/settings-file'
import { activeUser, holdWorkspace, isWorkspaceId, selectedWorkspaceId } from './active'

type Choices = Record<string, { workspaceId: string; updatedAt: string }>

const file = settingsFile<Choices>('workspace.json')

export function get(userId: string): string | null {
  const workspaceId = file.read()[userId]?.workspaceId
  return isWorkspaceId(workspaceId) ? workspaceId : null
}

/** Keeps the user's choice, and selects the workspace. */
export function set(userId: string, workspaceId: string): void {
  if (!userId || !isWorkspaceId(workspaceId)) return
  holdWorkspace(workspaceId, userId)
  if (get(userId) === workspaceId) return
  write({ ...file.read(), [userId]: { workspaceId, updatedAt: new Date().toISOString() } })
}

/** Selects no workspace, and forgets the user's choice. With `only`, that is done only if it is this workspace. */
export function clear(userId = activeUser(), only?: string): void {
  if (!only || selectedWorkspaceId() === only) holdWorkspace(null)
  if (!userId) return
  const { [userId]: choice, ...others } = file.read()
  if (choice && (!only || choice.workspaceId === only)) write(others)
}

function write(choices: Partial<Choices>): void {
  try {
    file.write(choices)
  } catch {
    // The choice still holds for this process.
  }
}

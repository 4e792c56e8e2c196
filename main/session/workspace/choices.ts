// Each user's last choice of a workspace, kept across restarts.

import { settingsFile } from '../../core/settings-file'
import { activeUser, holdWorkspace, isWorkspaceId, selectedWorkspaceId } from './active'

type Choices = Record<string, { workspaceId: string; updatedAt: string }>

const file = settingsFile<Choices>('workspace.json')

export function get(userId: string): string | null {
  const workspaceId = file.read()[userId]?.workspaceId
  return isWorkspaceId(workspaceId) ? workspaceId : null
}

/** The workspace becomes the selected one, too. */
export function set(userId: string, workspaceId: string): void {
  if (!userId || !isWorkspaceId(workspaceId)) return
  holdWorkspace(workspaceId, userId)
  if (get(userId) === workspaceId) return
  write({ ...file.read(), [userId]: { workspaceId, updatedAt: new Date().toISOString() } })
}

/** The workspace is no longer selected and no longer the user's choice. With `only`, another one stays. */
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

// Each user's last choice of a workspace, kept across restarts in one small file. Reading and writing it never waits,
// so two changes can't undo each other.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { isObject } from '../../../common/texts'
import { shell } from '../../core/shell'
import { activeUser, holdWorkspace, isWorkspaceId, selectedWorkspaceId } from './active'

type Choices = Record<string, { workspaceId: string; updatedAt: string }>

const file = () => join(shell().app.path('userData'), 'workspace.json')

export function get(userId: string): string | null {
  const workspaceId = read()[userId]?.workspaceId
  return isWorkspaceId(workspaceId) ? workspaceId : null
}

/** The workspace becomes the selected one, too. */
export function set(userId: string, workspaceId: string): void {
  if (!userId || !isWorkspaceId(workspaceId)) return
  holdWorkspace(workspaceId, userId)
  if (get(userId) === workspaceId) return
  write({ ...read(), [userId]: { workspaceId, updatedAt: new Date().toISOString() } })
}

/** The workspace is no longer selected and no longer the user's choice. With `only`, another one stays. */
export function clear(userId = activeUser(), only?: string): void {
  if (!only || selectedWorkspaceId() === only) holdWorkspace(null)
  if (!userId) return
  const { [userId]: choice, ...others } = read()
  if (choice && (!only || choice.workspaceId === only)) write(others)
}

function read(): Choices {
  try {
    const choices = JSON.parse(readFileSync(file(), 'utf8'))
    return isObject(choices) ? (choices as Choices) : {}
  } catch {
    return {}
  }
}

function write(choices: Choices): void {
  try {
    replaceFile(file(), JSON.stringify(choices, null, 2), 0o600)
  } catch {
    // The choice still holds for this process.
  }
}

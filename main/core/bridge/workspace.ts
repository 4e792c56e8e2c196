// Workspaces: which one is in use, its members and their roles.

import type { Result } from '../result'

export const WorkspaceChannels = {
  resolve: 'workspace:resolve',
  create: 'workspace:create',
  members: 'workspace:members',
  rename: 'workspace:rename',
  invite: 'workspace:invite',
  setRole: 'workspace:set-role',
  remove: 'workspace:remove-member',
  resend: 'workspace:resend-invite',
  roles: 'workspace:roles',
  list: 'workspace:list',
  select: 'workspace:select',
  accessLost: 'workspace:access-lost',
} as const

type WorkspaceAccess = unknown
type WorkspaceSummary = unknown

export interface WorkspaceRequests {
  'workspace:resolve': () => Result<WorkspaceAccess>
  'workspace:create': (name: string) => Result<WorkspaceAccess>
  'workspace:members': () => Result<unknown>
  'workspace:rename': (name: string) => Result<unknown>
  'workspace:invite': (emails: string, role: string) => Result<unknown>
  'workspace:set-role': (id: string, role: string) => Result<unknown>
  'workspace:remove-member': (id: string) => Result<unknown>
  'workspace:resend-invite': (id: string) => Result<unknown>
  'workspace:roles': () => Result<unknown>
  'workspace:list': () => Result<WorkspaceSummary[]>
  'workspace:select': (id: string) => Result<WorkspaceAccess>
}

export interface WorkspacePushes {
  'workspace:access-lost': () => void
}

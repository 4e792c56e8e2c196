// Workspaces: which one is in use, its members and their roles.

import type {
  WorkspaceMember,
  WorkspaceRecord,
  WorkspaceRole,
  WorkspaceSummary,
} from '../../session/account-records'
import type { WorkspaceAccess } from '../../session/workspace/access'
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
  letter: 'workspace:letter',
  roles: 'workspace:roles',
  list: 'workspace:list',
  select: 'workspace:select',
  accessLost: 'workspace:access-lost',
} as const

export interface WorkspaceRequests {
  'workspace:resolve': () => Result<WorkspaceAccess>
  'workspace:create': (name: string) => Result<WorkspaceAccess>
  'workspace:members': () => Result<WorkspaceMember[]>
  'workspace:rename': (name: string) => Result<WorkspaceRecord>
  'workspace:invite': (emails: string, role: string) => Result<WorkspaceMember[]>
  'workspace:set-role': (id: string, role: string) => Result<WorkspaceMember>
  'workspace:remove-member': (id: string) => Result<null>
  'workspace:resend-invite': (id: string) => Result<WorkspaceMember>
  /** To be passed on by hand, where no mail went out. */
  'workspace:letter': (id: string) => Result<{ text: string }>
  'workspace:roles': () => Result<WorkspaceRole[]>
  'workspace:list': () => Result<WorkspaceSummary[]>
  'workspace:select': (id: string) => Result<WorkspaceAccess>
}

export interface WorkspacePushes {
  'workspace:access-lost': () => void
}

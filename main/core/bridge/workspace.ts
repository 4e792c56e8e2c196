// Workspaces: which one is in use, its members and their roles.

import type {
  WorkspaceMember,
  WorkspaceRecord,
  WorkspaceRole,
  WorkspaceSummary,
} from '../../session/account-records'
import type { WorkspaceAccess } from '../../session/workspace/access'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const WorkspaceChannels = channels(
  'workspace:',
  {
    resolve: ask<() => Result<WorkspaceAccess>>(),
    create: ask<(name: string) => Result<WorkspaceAccess>>(),
    members: ask<() => Result<WorkspaceMember[]>>(),
    rename: ask<(name: string) => Result<WorkspaceRecord>>(),
    invite: ask<(emails: string, role: string) => Result<WorkspaceMember[]>>(),
    setRole: ask<(id: string, role: string) => Result<WorkspaceMember>>(),
    remove: ask<(id: string) => Result<null>>(),
    resend: ask<(id: string) => Result<WorkspaceMember>>(),
    /** An invitation's text, for the user to pass on by hand where no mail went out. */
    letter: ask<(id: string) => Result<{ text: string }>>(),
    roles: ask<() => Result<WorkspaceRole[]>>(),
    list: ask<() => Result<WorkspaceSummary[]>>(),
    select: ask<(id: string) => Result<WorkspaceAccess>>(),
    accessLost: news<() => void>(),
    roleChanged: news<() => void>(),
  },
  {
    remove: 'workspace:remove-member',
    resend: 'workspace:resend-invite',
  },
)

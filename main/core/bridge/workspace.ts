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
    /**
     * The workspace to work in, with what the user may do there. It is the one that they have chosen last, or else one that the
     * services name.
     */
    resolve: ask<() => Result<WorkspaceAccess>>(),
    create: ask<(name: string) => Result<WorkspaceAccess>>(),
    members: ask<() => Result<WorkspaceMember[]>>(),
    rename: ask<(name: string) => Result<WorkspaceRecord>>(),
    /** `emails` is the text as it was typed, with any number of addresses. */
    invite: ask<(emails: string, role: string) => Result<WorkspaceMember[]>>(),
    setRole: ask<(memberId: string, role: string) => Result<WorkspaceMember>>(),
    remove: ask<(memberId: string) => Result<null>>(),
    /** Sends an invitation once more. */
    resend: ask<(memberId: string) => Result<WorkspaceMember>>(),
    /** An invitation's text, for the user to pass on by hand where no mail went out. */
    letter: ask<(memberId: string) => Result<{ text: string }>>(),
    roles: ask<() => Result<WorkspaceRole[]>>(),
    list: ask<() => Result<WorkspaceSummary[]>>(),
    select: ask<(workspaceId: string) => Result<WorkspaceAccess>>(),
    /** The workspace in use can't be used any more: the user may have been removed from it. */
    accessLost: news<() => void>(),
    /** Somebody has given the user another role in the workspace in use. */
    roleChanged: news<() => void>(),
  },
  // The names of all other channels follow from their keys: `setRole` is "workspace:set-role".
  {
    remove: 'workspace:remove-member',
    resend: 'workspace:resend-invite',
  },
)

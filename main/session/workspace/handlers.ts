// Answers the screens about workspaces and members.

import { handle, push } from '../../core/bridge/handlers'
import { WorkspaceChannels } from '../../core/bridge/workspace'
import { create, list, resolve, select } from './access'
import { onAccessLost } from './access-lost'
import { invite, letter, members, remove, rename, resend, roles, setRole } from './members'
import { onRoleChanged } from './role'

/**
 * Null and undefined become the empty string, so a missing name reaches `rename` as '' and gets
 * its message about an empty name instead of throwing on `trim`.
 */
const text = (value: unknown) => String(value ?? '')

export function registerWorkspaceHandlers(): void {
  handle(WorkspaceChannels.resolve, resolve)
  handle(WorkspaceChannels.create, (_, name) => create(text(name)))
  handle(WorkspaceChannels.list, list)
  // The id goes on as it came, without `text`. In the same way roles below stay unconverted,
  // because `invite` and `setRole` take an unknown value and check it with `isRole`.
  handle(WorkspaceChannels.select, (_, id) => select(id))
  handle(WorkspaceChannels.rename, (_, name) => rename(text(name)))
  handle(WorkspaceChannels.members, members)
  handle(WorkspaceChannels.roles, roles)
  handle(WorkspaceChannels.invite, (_, addresses, role) => invite(text(addresses), role))
  handle(WorkspaceChannels.setRole, (_, id, role) => setRole(text(id), role))
  handle(WorkspaceChannels.remove, (_, id) => remove(text(id)))
  handle(WorkspaceChannels.resend, (_, id) => resend(text(id)))
  handle(WorkspaceChannels.letter, (_, id) => letter(text(id)))
  // The listener drops what it is called with, so the window learns that access was lost, but not
  // to which workspace.
  onAccessLost(() => push(WorkspaceChannels.accessLost))
  onRoleChanged(() => push(WorkspaceChannels.roleChanged))
}

// Who is signed in, and where they work.

import { z } from 'zod'
import { push } from '../../core/bridge/handlers'
import { WorkspaceChannels } from '../../core/bridge/workspace'
import { ok } from '../../core/result'
import {
  accountSummary,
  inWorkspace,
  listWorkspaces,
  resolveWorkspace,
  selectedWorkspaceId,
  selectWorkspace,
} from '../../session'
import { text } from './fields'
import { registering, tool } from './tool'

/** They are about the workspace that the user has selected, whichever the call began in. */
const inSelected = <T>(run: () => T): T => inWorkspace(null, run)

export const registerContextTools = registering(
  tool({
    name: 'whoami',
    title: 'Who am I',
    description: 'The signed-in user and the active workspace.',
    readOnly: true,
    run: () =>
      inSelected(async () => {
        const access = await resolveWorkspace()
        if (!access.ok) return access
        const account = await accountSummary()
        return ok({ access: access.data, account: account.ok ? account.data : { error: account.error } })
      }),
  }),
  tool({
    name: 'list_workspaces',
    title: 'List workspaces',
    description: 'Workspaces the signed-in person belongs to.',
    readOnly: true,
    run: () => inSelected(listWorkspaces),
  }),
  tool({
    name: 'switch_workspace',
    title: 'Switch workspace',
    description:
      'Make this workspace the one every pipeline request is for. Refused while a stage is running.',
    input: z.object({ workspaceId: text.describe('Workspace id (wks_…)') }),
    run: ({ workspaceId }) =>
      inSelected(async () => {
        const before = selectedWorkspaceId()
        const access = await selectWorkspace(workspaceId)
        // No window knows of it: each asks again, and shows the new one.
        if (selectedWorkspaceId() !== before) push(WorkspaceChannels.accessLost)
        return access
      }),
  }),
)

// Tools about the signed-in user and their workspaces.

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
import { registerAll, tool } from './tool'

/** Calls stay in the workspace in which they began. These tools are about the selected one, even if the user has just changed it. */
const inSelectedWorkspace = <T>(run: () => T): T => inWorkspace(null, run)

export const registerContextTools = registerAll(
  tool({
    name: 'whoami',
    title: 'Who am I',
    description: 'The signed-in user and the active workspace.',
    readOnly: true,
    run: () =>
      inSelectedWorkspace(async () => {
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
    run: () => inSelectedWorkspace(listWorkspaces),
  }),
  tool({
    name: 'switch_workspace',
    title: 'Switch workspace',
    description:
      'Make this workspace the one every pipeline request is for. Refused while a stage is running.',
    input: z.object({ workspaceId: text.describe('Workspace id (wks_…)') }),
    run: ({ workspaceId }) =>
      inSelectedWorkspace(async () => {
        const workspaceBefore = selectedWorkspaceId()
        const access = await selectWorkspace(workspaceId)
        // The windows don't know of the change. This makes them ask for the workspace again.
        if (selectedWorkspaceId() !== workspaceBefore) push(WorkspaceChannels.accessLost)
        return access
      }),
  }),
)

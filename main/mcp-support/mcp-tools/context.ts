// Who is signed in, and where they work.

import { inWorkspace, listWorkspaces, resolveWorkspace } from '../../session'
import { registering, tool } from './tool'

/** They are about the workspace that the user has selected, whichever the call began in. */
const inSelected = <T>(run: () => T): T => inWorkspace(null, run)

export const registerContextTools = registering(
  tool({
    name: 'whoami',
    title: 'Who am I',
    description: 'The signed-in user and the active workspace.',
    readOnly: true,
    run: () => inSelected(resolveWorkspace),
  }),
  tool({
    name: 'list_workspaces',
    title: 'List workspaces',
    description: 'Workspaces the signed-in person belongs to.',
    readOnly: true,
    run: () => inSelected(listWorkspaces),
  }),
)

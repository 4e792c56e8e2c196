// What happens when the pipeline service refuses the selected workspace: the user was removed from it, or their session
// has ended.

import { listeners } from '../listeners'
import { activeUser, selectedWorkspaceId } from './active'
import * as choices from './choices'

const losses = listeners<[workspaceId: string]>('Lost access to a workspace')
const removals = listeners<[workspaceId: string]>('Removed from a workspace')
/** How many calls of `quietly` are under way. */
let quietCalls = 0

/** Called when the selected workspace can't be used any more. */
export const onAccessLost = losses.add

/**
 * Called for every request that is refused since the user was removed from its workspace, whichever workspace is selected.
 */
export const onRemoved = removals.add
export const removed = (workspaceId: string | null): void => {
  if (workspaceId) removals.tell(workspaceId)
}

/** For callers that deal with a lost workspace themselves: the listeners of `onAccessLost` aren't called meanwhile. */
export async function quietly<T>(run: () => Promise<T>): Promise<T> {
  quietCalls++
  try {
    return await run()
  } finally {
    quietCalls--
  }
}

/** The service has refused a request in this workspace. That has no consequences when another workspace is selected. */
export function accessDenied(workspaceId: string | null): void {
  if (!workspaceId || workspaceId !== selectedWorkspaceId()) return
  choices.clear(activeUser(), workspaceId)
  if (!quietCalls) losses.tell(workspaceId)
}

/**
 * The user's session has ended, as after a new password, or by the user on another computer. The window is told: it asks the
 * service, and then the user to sign in.
 */
export function sessionEnded(): void {
  const workspaceId = selectedWorkspaceId()
  if (workspaceId && !quietCalls) losses.tell(workspaceId)
}

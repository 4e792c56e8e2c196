// What happens when the pipeline service refuses the selected workspace: the user was removed from it, or their session
// has ended.

import { listeners } from '../listeners'
import { selectedWorkspaceId } from './active'
import * as choices from './choices'

const losses = listeners<[workspaceId: string]>('Lost access to a workspace')
const removals = listeners<[workspaceId: string]>('Removed from a workspace')
let quiet = 0

export const onAccessLost = losses.add

/** Tells of every request that is refused for it, whichever workspace the user looks at. */
export const onRemoved = removals.add
export const removed = (workspaceId: string | null): void => {
  if (workspaceId) removals.tell(workspaceId)
}

/** For what deals with a refusal itself: nobody else is told of it meanwhile. */
export async function quietly<T>(run: () => Promise<T>): Promise<T> {
  quiet++
  try {
    return await run()
  } finally {
    quiet--
  }
}

/** A workspace that was used beside the selected one may refuse without consequences. */
export function accessDenied(workspaceId: string | null): void {
  if (!workspaceId || workspaceId !== selectedWorkspaceId()) return
  choices.clear(undefined, workspaceId)
  if (!quiet) losses.tell(workspaceId)
}

/** A new password ends every session, and so does the user on another computer. The window checks, and asks for a sign-in. */
export function sessionEnded(): void {
  const workspaceId = selectedWorkspaceId()
  if (workspaceId && !quiet) losses.tell(workspaceId)
}

// The workspace that requests to the pipeline service are made in: the one that the user has selected, or the one in
// which the asking piece of work was begun. So a switch never redirects work that is already under way. In the same way work
// stays that of the user who has begun it, and nothing of it is sent in the name of another.

import { AsyncLocalStorage } from 'node:async_hooks'

const scope = new AsyncLocalStorage<Selection>()

interface Selection {
  workspaceId: string | null
  /** The user who has selected it. */
  userId: string | null
}

let chosenWorkspace: Selection = { workspaceId: null, userId: null }

export const isWorkspaceId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,80}$/.test(value)

/**
 * Everything that the function starts, however late it runs, stays in this workspace. Without a valid id it is in the
 * selected one, also when the caller itself is in another.
 */
export const inWorkspace = <T>(workspaceId: string | null | undefined, run: () => T): T =>
  scope.run({ workspaceId: isWorkspaceId(workspaceId) ? workspaceId : null, userId: activeUser() }, run)

/**
 * The workspace that the caller works in. Work that goes on after its request notes this when it begins, and makes its later
 * calls `inWorkspace` with it.
 */
export const activeWorkspaceId = (): string | null =>
  scope.getStore()?.workspaceId ?? chosenWorkspace.workspaceId

export const selectedWorkspaceId = (): string | null => chosenWorkspace.workspaceId

/** The user whose work the caller belongs to; outside of any work, the one who is signed in. */
export const activeUser = (): string | null => scope.getStore()?.userId ?? chosenWorkspace.userId

/** Null when nobody is signed in, and until the service has said who it is. */
export const signedInUser = (): string | null => chosenWorkspace.userId

/** Another object after every change, so that code that has waited for an answer can tell whether the answer still counts. */
export const selection = (): Readonly<Selection> => chosenWorkspace

/** Selects a workspace. Without `userId`, it is for the same user as before. */
export function holdWorkspace(workspaceId: string | null, userId?: string): void {
  const next = {
    workspaceId: isWorkspaceId(workspaceId) ? workspaceId : null,
    userId: userId === undefined ? chosenWorkspace.userId : userId || null,
  }
  if (next.workspaceId !== chosenWorkspace.workspaceId || next.userId !== chosenWorkspace.userId) {
    chosenWorkspace = next
  }
}

/** For a change of session: the next user starts with their own choice. */
export function forgetActiveWorkspace(): void {
  chosenWorkspace = { workspaceId: null, userId: null }
}

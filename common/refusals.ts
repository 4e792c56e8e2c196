// Codes of refusals by which the application decides what to do, apart from those that speak for themselves.

/** What gateway keys are made from lies sealed, and the computer's key store has another key by now. */
export const KEY_LOST = 'key_sealed_elsewhere'

/** The run was stopped, or another computer works on it. */
export const TAKEN_OVER = 'taken_over'

/** Who asks is no member of the workspace, or no longer. */
export const ACCESS_DENIED = 'workspace_access_denied'

/**
 * Comes with `ACCESS_DENIED` as its reason, when the person was removed from the workspace or never belonged to it.
 * Without this reason, the application only says that the workspace can't be opened right now.
 */
export const NOT_A_MEMBER = 'not_a_member'

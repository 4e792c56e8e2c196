// Codes of refusals by which the application decides what to do, apart from those that speak for themselves.

/** What gateway keys are made from lies sealed, and the computer's key store has another key by now. */
export const KEY_LOST = 'key_sealed_elsewhere'

/** The run was stopped, or another computer works on it. */
export const TAKEN_OVER = 'taken_over'

/** Who asks is no member of the workspace, or no longer. */
export const ACCESS_DENIED = 'workspace_access_denied'

/**
 * The reason that goes with `ACCESS_DENIED` where somebody may have been a member. Others only mean that the
 * workspace can't be opened now.
 */
export const NOT_A_MEMBER = 'not_a_member'

// The values that some fields of projects and of the items in their backlogs may have.

/** The repository is made for the project; or was there, and is read first ("import") or left aside ("existing"). */
export const PROJECT_SOURCES = ['create', 'import', 'existing'] as const
export type ProjectSource = (typeof PROJECT_SOURCES)[number]

export const BACKLOG_KINDS = ['feature', 'feedback', 'incident'] as const
export type BacklogKind = (typeof BACKLOG_KINDS)[number]

export const BACKLOG_STATUSES = ['open', 'scheduled', 'done', 'dismissed'] as const

/** The key in the browser's storage for the project that is selected. Each workspace has its own: ":" and its id follow. */
export const SELECTED_PROJECT = 'plovin:selected-project'

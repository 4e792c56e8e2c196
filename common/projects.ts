// What projects and their backlogs can be told.

/** The repository is made for the project; or was there, and is read first ("import") or left aside ("existing"). */
export const PROJECT_SOURCES = ['create', 'import', 'existing'] as const
export type ProjectSource = (typeof PROJECT_SOURCES)[number]

export const BACKLOG_KINDS = ['feature', 'feedback', 'incident'] as const
export type BacklogKind = (typeof BACKLOG_KINDS)[number]

export const BACKLOG_STATUSES = ['open', 'scheduled', 'done', 'dismissed'] as const

/** Where a window keeps which project is selected; with ":" and the workspace behind it. */
export const SELECTED_PROJECT = 'plovin:selected-project'

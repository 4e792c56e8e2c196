// Full names of branches. A short one would be taken for a tag of the same name.

export const localRef = (branch: string): string => `refs/heads/${branch}`
export const remoteRef = (branch: string): string => `refs/remotes/origin/${branch}`

/** Begins the names of branches whose pull request brings approved work to a base branch: "plovin/for-main". */
export const PROPOSALS = 'plovin/for-'

/**
 * References below this name mark commits that people have made themselves and an approval has named. All commits before
 * such a one count as approved, too.
 */
export const APPROVED = 'refs/plovin/approved/'

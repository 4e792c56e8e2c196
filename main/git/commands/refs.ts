// Full names of branches. A short one would be taken for a tag of the same name.

export const localRef = (branch: string): string => `refs/heads/${branch}`
export const remoteRef = (branch: string): string => `refs/remotes/origin/${branch}`

/** Begins the names of branches whose pull request brings approved work to a base branch: "plovin/for-main". */
export const PROPOSALS = 'plovin/for-'

/** Where the approved base branch ends while it still has to be pushed. */
export const waitingRef = (base: string): string => `refs/plovin/base/${base}`

// Full names of branches. A short one would be taken for a tag of the same name.

export const localRef = (branch: string): string => `refs/heads/${branch}`
export const remoteRef = (branch: string): string => `refs/remotes/origin/${branch}`

/** What waits in a pull request for a base branch is on one that begins like this. */
export const PROPOSALS = 'plovin/for-'

/** Each names a commit that somebody has made themselves and that was shown with an approval, as was all below it. */
export const APPROVED = 'refs/plovin/approved/'

// Refuses calls in the name of reviewers, who may only look and comment.

import type { Result } from '../../core/result'
import { may } from '../../session'
import { refusedReviewer } from '../../stages/common/reviewers'

/**
 * Null when the signed-in user is no reviewer. The services refuse reviewers as well, but for some calls only after the other program
 * was told that the work has begun.
 */
export const refuseReviewer = async (): Promise<Result<never> | null> =>
  (await may('canApproveDocuments')) === false ? refusedReviewer() : null

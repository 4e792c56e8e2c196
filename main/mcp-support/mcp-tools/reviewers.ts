// Reviewers only look and comment.

import type { Result } from '../../core/result'
import { may } from '../../session'
import { refusedReviewer } from '../../stages/common/reviewers'

/**
 * Null: the signed-in person may do more. The service refuses the others as well, but some of it only after the asking program
 * was told that the work has begun.
 */
export const refuseReviewer = async (): Promise<Result<never> | null> =>
  (await may('canApproveDocuments')) === false ? refusedReviewer() : null

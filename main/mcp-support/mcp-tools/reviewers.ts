// Reviewers only look and comment.

import type { Result } from '../../core/result'
import { readMe } from '../../session'
import { refusedReviewer } from '../../stages/common/may-deploy'

/**
 * Null: the signed-in person may do more. The service refuses the others as well, but some of it only after the asking program
 * was told that the work has begun.
 */
export async function refuseReviewer(): Promise<Result<never> | null> {
  const me = await readMe()
  return me.ok && me.data.permissions?.canApproveDocuments === false ? refusedReviewer() : null
}

// Reviewers only look and comment. The pipeline service refuses them the rest, but of some work it hears too late, or never:
// that is refused here.

import { fail, type Result } from '../../core/result'
import { may, readMe } from '../../session'

const ONLY_LOOKS = 'Reviewers can view and comment, but not change this.'

export const refusedReviewer = (): Result<never> => fail('forbidden', ONLY_LOOKS)

/** Refuses users who may not deploy, and everybody while the service can't be asked. Null: the user may. */
export async function refusedDeployer(): Promise<Result<never> | null> {
  const me = await readMe()
  if (!me.ok) return me
  return me.data.permissions.canDeploy ? null : refusedReviewer()
}

/**
 * For an agent that changes the code without claiming a run: its commit needs nothing but git, so nobody else would
 * refuse it. While the service can't be asked, nobody is refused.
 */
export async function refuseReviewers(): Promise<void> {
  if ((await may('canDeploy')) === false) throw new Error(ONLY_LOOKS)
}

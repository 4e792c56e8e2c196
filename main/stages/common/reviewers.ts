// Reviewers only look and comment. Some of what they can't do, the pipeline service isn't asked for until later, or at all.

import { fail, type Result } from '../../core/result'
import { may, readMe } from '../../session'

const ONLY_LOOKS = 'Reviewers can view and comment, but not change this.'

export const refusedReviewer = (): Result<never> => fail('forbidden', ONLY_LOOKS)

/** Null: the user may deploy. Nobody may while that can't be told. */
export async function refusedDeployer(): Promise<Result<never> | null> {
  const me = await readMe()
  if (!me.ok) return me
  return me.data.permissions.canDeploy ? null : refusedReviewer()
}

/**
 * Before an agent changes the code where no run is claimed for it: its commit needs nothing but git, so nobody else would refuse
 * it.
 */
export async function refuseReviewers(): Promise<void> {
  if ((await may('canDeploy')) === false) throw new Error(ONLY_LOOKS)
}

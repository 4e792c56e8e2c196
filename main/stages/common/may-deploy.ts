// Whether the user may deploy, for what the pipeline service isn't asked to do until later, or at all.

import { fail, type Result } from '../../core/result'
import { call } from '../../session'
import type { MeRecord } from '../../session/account-records'

const ONLY_LOOKS = 'Reviewers can view and comment, but not change this.'

export const refusedReviewer = (): Result<never> => fail('forbidden', ONLY_LOOKS)

/** Not while the service doesn't say so. */
export async function mayDeploy(): Promise<boolean> {
  const me = await call<Partial<MeRecord>>('GET', '/me')
  if (!me.ok) return false
  const { permissions, membership } = me.data
  // An older service only names the role.
  return permissions ? permissions.canDeploy : membership?.role !== 'reviewer'
}

/**
 * Before an agent changes the code where no run is claimed for it: its commit needs nothing but git, so nobody else would refuse
 * it.
 */
export async function refuseReviewers(): Promise<void> {
  const me = await call<Partial<MeRecord>>('GET', '/me')
  if (me.ok && me.data.permissions?.canDeploy === false) throw new Error(ONLY_LOOKS)
}

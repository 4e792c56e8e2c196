// Whether the user may deploy, for what the pipeline service isn't asked to do until later, or at all.

import { call } from '../../session'
import type { MeRecord } from '../../session/account-records'

/** Not while the service doesn't say so. */
export async function mayDeploy(): Promise<boolean> {
  const me = await call<Partial<MeRecord>>('GET', '/me')
  if (!me.ok) return false
  const { permissions, membership } = me.data
  // An older service only names the role.
  return permissions ? permissions.canDeploy : membership?.role !== 'reviewer'
}

// Whether the user may write the pipeline file of projects in the workspace in effect.

import { activeUser, activeWorkspaceId, call } from '../../session'
import type { MeRecord } from '../../session/account-records'

const KNOWN_MS = 60_000

const known = new Map<string, { at: number; answer: boolean }>()

/** Not while the service doesn't say so. */
export async function mayWrite(): Promise<boolean> {
  const who = `${activeUser()} ${activeWorkspaceId()}`
  const last = known.get(who)
  if (last && Date.now() - last.at < KNOWN_MS) return last.answer
  const me = await call<Partial<MeRecord>>('GET', '/me')
  if (!me.ok) return false
  const { permissions, membership } = me.data
  const answer = permissions
    ? permissions.canApproveDocuments || permissions.canDeploy
    : // An older service only names the role.
      membership?.role !== 'reviewer'
  known.set(who, { at: Date.now(), answer })
  return answer
}

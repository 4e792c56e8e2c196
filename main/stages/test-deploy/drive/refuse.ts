// What keeps the user from beginning something now.

import { fail, type Result } from '../../../core/result'
import { pad2 } from '../../common/record'
import { no, refusedNow } from '../../common/work'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { driverElsewhere } from '../record/driver'
import { setupMissing } from '../record/phase'
import type { DriveMode } from '../records'

export function refuse(r: Stage08Memory, mode: DriveMode | 'approve'): Result<never> | null {
  const busy = refusedNow(r, 'A deployment is running.')
  if (busy) return busy
  if (driverElsewhere(r)) {
    return fail('driven_elsewhere', 'Another computer is deploying a preview right now.')
  }
  if (r.beside.has(DIAGNOSIS)) {
    return fail('busy', 'The agent is investigating the failure: wait for it, or stop it.')
  }
  if (r.beside.has(CHAT)) {
    return fail('busy', 'The agent is working on your request: wait for it, or stop it.')
  }
  if (r.beside.has(AUTOPILOT)) {
    return fail('busy', 'The failure is being fixed automatically: wait for it, or stop it.')
  }
  if (r.upstream && isEarly(r) && (mode === 'start' || mode === 'approve')) {
    return no(`Approve stage ${pad2(r.upstream.number)} · ${r.upstream.name} first.`)
  }
  // What was deployed from another computer can be approved without its setup.
  const missing = mode === 'approve' ? null : setupMissing(r)
  return missing && { ok: false, error: missing }
}

// Whether a deployment or an approval may begin now.

import { fail, type Result } from '../../../core/result'
import { pad2 } from '../../common/record'
import { no, refusedNow } from '../../common/work'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { driverElsewhere } from '../record/driver'
import { setupMissing } from '../record/phase'
import type { DriveMode } from '../records'

/** Answers why it may not begin, or null when nothing speaks against it. */
export function refuse(record: Stage08Memory, mode: DriveMode | 'approve'): Result<never> | null {
  const busy = refusedNow(record, 'A deployment is running.')
  if (busy) return busy
  if (driverElsewhere(record)) {
    return fail('driven_elsewhere', 'Another computer is deploying a preview right now.')
  }
  if (record.sideWork.has(DIAGNOSIS)) {
    return fail('busy', 'The agent is investigating the failure: wait for it, or stop it.')
  }
  if (record.sideWork.has(CHAT)) {
    return fail('busy', 'The agent is working on your request: wait for it, or stop it.')
  }
  if (record.sideWork.has(AUTOPILOT)) {
    return fail('busy', 'The failure is being fixed automatically: wait for it, or stop it.')
  }
  if (record.upstream && isEarly(record) && (mode === 'start' || mode === 'approve')) {
    return no(`Approve stage ${pad2(record.upstream.number)} · ${record.upstream.name} first.`)
  }
  // What was deployed from another computer can be approved without its setup.
  const missing = mode === 'approve' ? null : setupMissing(record)
  return missing && { ok: false, error: missing }
}

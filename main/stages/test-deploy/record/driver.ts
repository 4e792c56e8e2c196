// Another computer that works on the stage. A run tells who does; a preview of a merged phase has none of its own, so whoever
// makes one leaves signs in its log.

import { device } from '../../../core/device'
import type { Deployment } from '../../../deploy/records'
import type { Run } from '../../../session/records'
import { elsewhereOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { lastEvent } from './fold'

export const SIGN_MS = 15_000
const SILENT_MS = 4 * SIGN_MS

export const driverElsewhere = (r: Pick<Stage08Memory, 'runs' | 'events' | 'deployments'>): Run['drive'] =>
  elsewhereOf(r) ?? signedElsewhere(lastEvent(r, 'sign'), r.deployments[0])

interface Sign {
  ts: string
  device: string
  over: boolean
}

/** Of a deployment without a run of its own. */
export function signedElsewhere(sign: Sign | null, newest: Deployment | undefined): Run['drive'] {
  if (!sign || sign.over || sign.device === device() || newest?.result !== 'in_progress') return null
  const quietMs = Math.max(0, Date.now() - Date.parse(sign.ts))
  // It has ended the hard way, or sleeps: anybody may go on.
  if (quietMs > SILENT_MS) return null
  return { number: 0, device: sign.device, memberId: newest.triggeredBy ?? '', quietMs }
}

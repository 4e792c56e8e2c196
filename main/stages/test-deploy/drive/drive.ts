// Deploys one version to the test environment, step by step.

import type { Result } from '../../../core/result'
import type { Stage08Memory } from '../memory'
import type { Stage08View } from '../records'
import { store } from '../store'

export type DriveMode = 'start' | 'resume' | 'retry' | 'rollback' | 'phase'

/** "auto": nobody has asked for it, so it fails in silence and the autopilot goes on counting. */
export function drive(
  r: Stage08Memory,
  _mode: DriveMode,
  _trigger: 'user' | 'auto' = 'user',
): Result<Stage08View> {
  return store.reply(r)
}

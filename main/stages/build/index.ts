// What the rest of the main process may use of the stages that plan the build and carry it out.

import { registerStage } from '../../pipeline'
import { stage06 } from './operations'
import { stage05 } from './plan/operations'

/** Once, at start-up. */
export function registerBuildStages(): void {
  registerStage('phase_breakdown', stage05)
  registerStage('implementation', stage06)
}

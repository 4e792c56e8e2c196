// What the rest of the main process may use of the stages that design the product: its brand and its screens.

import { onKeeping } from '../../git'
import { registerStage } from '../../pipeline'
import { stage03 } from './identity/operations'
import { designsToWait } from './pen-dev'
import { stage04 } from './screen-flow/operations'

export { setTraceWorker } from './logos'
export { setDesignWorker } from './pen-dev'

/** Called once, when the application starts. */
export function registerDesignStages(): void {
  // Before git commits what people have saved themselves, it asks which designs are outdated and have to wait.
  onKeeping(designsToWait)
  registerStage('visual_identity', stage03)
  registerStage('screen_flow', stage04)
}

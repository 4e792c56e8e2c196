// What the rest of the main process may use of the stage that tests the product.

import { registerStage } from '../../pipeline'
import { removeLeftContainers } from './kinds/docker/left-containers'
import { stage07 } from './operations'
import { registerTestingHandlers } from './policy/policy'

export { setTestReporters } from './kinds/reported'
export { runOverride, testingPolicy } from './policy/policy'
export { afterTesting } from './test-deployment'

/** Called once, at start-up. */
export function registerTestingStage(): void {
  registerStage('testing', stage07)
  registerTestingHandlers()
  void removeLeftContainers().catch(error => console.error('[plovin] Removing left containers:', error))
}

// What the rest of the main process may use of the stage that tests the product.

import { registerStage } from '../../pipeline'
import { stage07 } from './operations'
import { registerTestingHandlers } from './policy/policy'

export { runOverride, testingPolicy } from './policy/policy'
export { afterTesting } from './test-deployment'

/** Once, at start-up. */
export function registerTestingStage(): void {
  registerStage('testing', stage07)
  registerTestingHandlers()
}

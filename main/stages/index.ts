// All stages that are built. Each area adds its line.

import { registerBuildStages } from './build'
import { registerTestingStage } from './checks'
import { registerDefinitionStages } from './definition'
import { registerDesignStages } from './design'
import { registerRelease } from './release'
import { registerTestDeployment } from './test-deploy'
import { registerValidation } from './validation'

export { setTestReporters } from './checks'
export { exportDocumentsWith } from './common/obsidian'
export { setDesignWorker, setTraceWorker } from './design'

/** Once, at start-up. */
export function registerStages(): void {
  // None of these calls is awaited or caught, so they begin in this order. If one throws, those
  // below it don't run and the error goes to the caller. A stage without a call here isn't
  // registered by this function.
  registerDefinitionStages()
  registerDesignStages()
  registerBuildStages()
  registerTestingStage()
  registerTestDeployment()
  registerValidation()
  registerRelease()
}

// All stages that are built. Each area adds its line.

import { registerDefinitionStages } from './definition'

/** Once, at start-up. */
export function registerStages(): void {
  registerDefinitionStages()
}

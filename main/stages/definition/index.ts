// What the rest of the main process may use of the first two stages.

import { registerStageDriver } from '../../pipeline'
import { onIterationChange } from '../../session'
import { stage02 } from './features/operations'
import { stage01 } from './premise/operations'

export { exportDocumentsWith } from '../common/obsidian'
export { featuresDocTitle, featuresDocument } from './features/product-document'
export { stage01, stage02 }

/** Once, at start-up. */
export function registerDefinitionStages(): void {
  registerStageDriver('stage01', stage01)
  registerStageDriver('stage02', stage02)
  onIterationChange(projectId => {
    stage01.forget(projectId)
    stage02.forget(projectId)
  })
}

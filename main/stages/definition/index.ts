// What the rest of the main process may use of the first two stages.

import { registerStage } from '../../pipeline'
import { stage02 } from './features/operations'
import { stage01 } from './premise/operations'

export { featuresDocTitle, featuresDocument } from './features/product-document'
export { parseFeatureTexts, parseProductFeatures } from './features/product-features'
export { readFeaturesDocument } from './features/read-document'
export { stage01, stage02 }

/** Once, at start-up. */
export function registerDefinitionStages(): void {
  registerStage('premise', stage01)
  registerStage('features', stage02)
}

// What the screens are shown of a stage, by the stage's kind.

import type { StageKind } from '../../session/records'
import type { Stage06View } from '../../stages/build/phases/records'
import type { Stage05View } from '../../stages/build/plan/records'
import type { Stage07View } from '../../stages/checks/records'
import type { Stage02View } from '../../stages/definition/features/records'
import type { Stage01View } from '../../stages/definition/premise/records'
import type { Stage03View } from '../../stages/design/identity/records'
import type { Stage04View } from '../../stages/design/screen-flow/records'
import type { Stage10View } from '../../stages/release/records'
import type { Stage08View } from '../../stages/test-deploy/records'
import type { Stage09View } from '../../stages/validation/records'
import type { StageView } from './stage-view'

/**
 * Ties each stage kind to the view type that the screens get for it, so that code which indexes by
 * kind gets the exact type: `StageViews['testing']` is `Stage07View`. Extending the record makes
 * the compiler refuse an entry that isn't a `StageView`. A kind without a line of its own still
 * compiles, but has only the general `StageView`.
 */
export interface StageViews extends Record<StageKind, StageView> {
  premise: Stage01View
  features: Stage02View
  visual_identity: Stage03View
  screen_flow: Stage04View
  phase_breakdown: Stage05View
  implementation: Stage06View
  testing: Stage07View
  deploy_test: Stage08View
  validation: Stage09View
  deploy_production: Stage10View
}

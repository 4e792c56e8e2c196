// What the screen of the test deployment is shown.

import type { OwnView } from '../../common/store'
import type { Stage08Memory } from '../memory'

export function view(_r: Stage08Memory): OwnView<'deploy_test'> {
  throw new Error('This isn’t built yet.')
}

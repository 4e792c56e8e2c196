// What the logs tell of the newest deployment.

import type { DeployPlan } from '../../../deploy/steps/records'
import type { LogLine } from '../../common/log'
import type { Stage08Memory } from '../memory'

/** Only lines of this stage's own runs come this way. What a preview has written is read by `load`. */
export function fold(_r: Stage08Memory, _line: LogLine): void {
  throw new Error('This isn’t built yet.')
}

/** The newest plan: what the deployment's steps have learned. */
export const planOf = ({ events }: Pick<Stage08Memory, 'events'>): DeployPlan | null =>
  events.findLast(event => event.type === 'plan')?.plan ?? null

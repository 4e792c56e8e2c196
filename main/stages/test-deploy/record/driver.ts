// Finds out whether another computer is deploying. The stage's run names that computer. A preview has no run of its own: there, the
// computer signs in the log.

import type { Run } from '../../../session/records'
import { signedElsewhere } from '../../common/deploying/signs'
import { elsewhereOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { lastEvent } from './fold'

export const driverElsewhere = (
  record: Pick<Stage08Memory, 'runs' | 'events' | 'deployments'>,
): Run['drive'] => elsewhereOf(record) ?? signedElsewhere(lastEvent(record, 'sign'), record.deployments[0])

// Another computer that works on the stage. A run tells who does; a preview of a merged phase has none of its own.

import type { Run } from '../../../session/records'
import { signedElsewhere } from '../../common/deploying/signs'
import { elsewhereOf } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { lastEvent } from './fold'

export const driverElsewhere = (
  record: Pick<Stage08Memory, 'runs' | 'events' | 'deployments'>,
): Run['drive'] => elsewhereOf(record) ?? signedElsewhere(lastEvent(record, 'sign'), record.deployments[0])

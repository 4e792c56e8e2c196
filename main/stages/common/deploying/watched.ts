// Decides when the record of a stage that deploys is outdated. Reading it takes a while, so not every activity of the
// project is a reason, but only a change of its stages. The screen has it read again anyway when it is opened.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { Project, StageKind } from '../../../session/records'

/** Text that changes when a stage of the project gets another status, or this one another run. */
export const stagesMark =
  (kind: StageKind) =>
  ({ stages }: Project): string =>
    [stageOfKind(stages, kind)?.currentRunId, ...stages.map(({ status }) => status)].join()

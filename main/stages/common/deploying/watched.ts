// When a stage that deploys is read anew. Its deployments, tools and setups change without any activity of the project, so
// the screen asks for that on opening; beyond it, only what somebody does to the stages makes a difference.

import { stageOfKind } from '../../../../common/stage-kinds'
import type { Project, StageKind } from '../../../session/records'

/** Looking takes a while, and other activity is frequent. */
export const stagesMark =
  (kind: StageKind) =>
  ({ stages }: Project): string =>
    [stageOfKind(stages, kind)?.currentRunId, ...stages.map(({ status }) => status)].join()

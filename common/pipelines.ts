// What a pipeline can be made of: the editor offers it, files may name it, and the services accept nothing else.

import { makes, type StageKind, traitsOf } from './stage-kinds'

/** Where a repository says what its pipeline is. */
export const PIPELINE_FILE_PATH = '.vask/pipeline.yaml'

/** No pipeline has more. */
export const MOST_STAGES = 50

export const STAGE_MAX_ATTEMPTS = 3
/** How often a phase of a loop sends its work back. */
export const PHASE_MAX_ATTEMPTS = 5
export const PHASE_DEFAULT_ATTEMPTS = 3

// The first of each stands for whatever isn't among them.
export const LOOP_TRIGGERS = ['production_approval', 'manual'] as const
export const CARRY_OVERS = ['approved_artifacts', 'none'] as const
export const FAILURE_ACTIONS = ['pause', 'return', 'continue'] as const

export type LoopTrigger = (typeof LOOP_TRIGGERS)[number]
export type CarryOver = (typeof CARRY_OVERS)[number]

interface Stage {
  id: string
  kind: StageKind
}

/** The approved documents of such a stage are as good in the next iteration. */
export const isDocumentStage = ({ kind }: Pick<Stage, 'kind'>) => makes(kind, 'documents')

/** The stages that run in a loop's first iteration only, in their order. Whatever they are, they write documents. */
export function firstIterationIds(
  { carryOver, firstIterationStageIds: chosen }: { carryOver: CarryOver; firstIterationStageIds?: string[] },
  stages: readonly Stage[],
): string[] {
  if (carryOver === 'none') return []
  const isOnlyFirst = ({ id, kind }: Stage) => chosen?.includes(id) ?? traitsOf(kind)?.isForFirstIteration
  return stages.filter(stage => isDocumentStage(stage) && isOnlyFirst(stage)).map(({ id }) => id)
}

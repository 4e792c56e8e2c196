// What later stages have found and sent back to be mended: which return is being worked on, and its tasks.

import { fieldsOf, listOf, textOf } from '../../../../common/json'
import { stageOfKind } from '../../../../common/stage-kinds'
import type { Result } from '../../../core/result'
import { listPhases } from '../../../session'
import type { LoopReturn, Phase, PhaseTask, ReturnOrigin, Run } from '../../../session/records'
import type { Stage06Memory } from './memory'

/** Why a later stage has sent the work of this iteration back. Null: it hasn't. */
export function currentReturn({
  project,
  stage,
}: Pick<Stage06Memory, 'project' | 'stage'>): LoopReturn | null {
  const { loopReturn } = stage
  // Where the number of the project's iteration isn't known, any return counts.
  const isCurrent = !Number.isInteger(project.iteration) || loopReturn?.iteration === project.iteration
  return isCurrent ? loopReturn : null
}

/** The number of the stage that has sent the work back. When none is known, that of testing, or else of the next stage. */
export const returnSource = (record: Pick<Stage06Memory, 'project' | 'stage'>): number =>
  currentReturn(record)?.from.stageNumber ??
  stageOfKind(record.project.stages, 'testing')?.number ??
  record.stage.number + 1

type ReturnFrom = Pick<ReturnOrigin, 'reasons' | 'findingIds'> & {
  stageNumber: number | null
  runId: string | null
}

/** Which return a run was queued for. Null: for none. */
export function returnFromOf({ inputs }: Pick<Run, 'inputs'>): ReturnFrom | null {
  const returnFrom = inputs?.params?.returnFrom
  if (!returnFrom || typeof returnFrom !== 'object') return null
  const { stageNumber, runId, reasons, findingIds } = fieldsOf(returnFrom)
  return {
    stageNumber: typeof stageNumber === 'number' ? stageNumber : null,
    runId: textOf(runId),
    reasons: textsIn(reasons),
    findingIds: textsIn(findingIds),
  }
}

const textsIn = (value: unknown) => listOf(value).flatMap(item => textOf(item) ?? [])

/** The tasks that mend these findings. When `findingIds` is empty, those of all findings. */
export const returnTasks = (
  { fixes }: Pick<Stage06Memory, 'fixes'>,
  findingIds: readonly string[],
): PhaseTask[] =>
  (fixes?.tasks ?? []).filter(
    ({ origin, findingId }) =>
      origin === 'fix_finding' &&
      (!findingIds.length || (findingId !== null && findingIds.includes(findingId))),
  )

/** Reads the phase that mends findings again. Its tasks stay as they are when the service doesn't answer. */
export async function refreshFixes(record: Stage06Memory): Promise<Result<Phase[]>> {
  const phases = await listPhases(record.project.id)
  if (phases.ok) record.fixes = phases.data.find(({ kind }) => kind === 'fixes') ?? null
  return phases
}

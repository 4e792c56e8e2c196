// Begins other stages, whatever their kind: the next one after an automatic gate, or one that work was sent back to.

import { driverOf } from '../../pipeline'
import { kindOf } from '../../session'
import type { Project, Stage } from '../../session/records'

type Staged = Pick<Project, 'id' | 'stages'>

/** It doesn't wait for the end of the work. False: this kind of stage begins only when a person says so. */
export async function startStage(project: Pick<Project, 'id'>, stage: Stage | null): Promise<boolean> {
  const kind = stage && kindOf(stage)
  const begin = kind && driverOf(kind)?.begin
  if (!begin) return false
  const begun = await begin(project.id)
  return begun.ok
}

export const startNextStage = ({ id, stages }: Staged, after: number): Promise<boolean> =>
  startStage(
    { id },
    stages.filter(({ number }) => number > after).sort((one, other) => one.number - other.number)[0] ?? null,
  )

/** The stage that a later one has sent its work back to; with an id, only when that run did. */
export const returnedTo = ({ stages }: Pick<Project, 'stages'>, from: Stage, runId?: string): Stage | null =>
  stages.find(
    ({ status, loopReturn }) =>
      status === 'queued' &&
      loopReturn?.from.stageNumber === from.number &&
      (!runId || loopReturn.from.runId === runId),
  ) ?? null

/** All that wait because work was sent back to them. */
export async function startReturnedStages({ id, stages }: Staged): Promise<void> {
  const waiting = stages.filter(({ status, loopReturn }) => status === 'queued' && loopReturn)
  for (const stage of waiting) await startStage({ id }, stage)
}

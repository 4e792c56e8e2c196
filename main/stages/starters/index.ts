// Starts the queued runs of other stages. Whoever finds that such a run waits, after an automatic gate for one, needn't
// know the stage's driver: drivers say here what picks up a queued run of their kind.

import { kindOf } from '../../session'
import type { Project, Stage, StageKind } from '../../session/records'

type Starter = (projectId: string) => Promise<unknown>

const starters = new Map<StageKind, Starter>()

/** It begins the work and doesn't wait for its end. Asked in vain, it does nothing. */
export const onQueuedRun = (kind: StageKind, start: Starter): void => void starters.set(kind, start)

/** False: nobody starts this kind of stage without the user. */
export async function startStage(project: Pick<Project, 'id'>, stage: Stage | null): Promise<boolean> {
  const kind = stage && kindOf(stage)
  const start = kind && starters.get(kind)
  if (!start) return false
  await start(project.id)
  return true
}

export const startNextStage = (
  { id, stages }: Pick<Project, 'id' | 'stages'>,
  after: number,
): Promise<boolean> =>
  startStage(
    { id },
    stages.filter(({ number }) => number > after).sort((one, other) => one.number - other.number)[0] ?? null,
  )

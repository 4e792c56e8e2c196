// Shows an observer all projects and stages that anybody reads from the service. So notices need few reads of their own.

import type { Result } from '../../core/result'
import type { Project, ProjectCard, Stage } from '../records'

export type StageObservation =
  | { kind: 'cards'; cards: ProjectCard[] }
  | { kind: 'stages'; projectId: string; stages: Stage[] }
  | { kind: 'project'; project: Project }
  | { kind: 'approved'; projectId: string; stage: Stage }

type Observer = (observation: StageObservation) => void

let observer: Observer | null = null

export function observeStages(next: Observer | null): void {
  observer = next
}

/** A failure of the observer is written to the log, and disturbs nobody. */
export function tellObserver(observation: StageObservation): void {
  try {
    observer?.(observation)
  } catch (error) {
    console.error('[plovin] Watching the stages:', error)
  }
}

/** Shows the observer what was read, and hands it on. */
export async function showObserver<T>(
  request: Promise<Result<T>>,
  observationOf: (data: T) => StageObservation,
): Promise<Result<T>> {
  const answer = await request
  if (answer.ok) tellObserver(observationOf(answer.data))
  return answer
}
